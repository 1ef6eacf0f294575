import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { safePath } from '#yarex4/safe-path';

/** Makes ready what lies hidden in a project folder. Only for the host that holds its lock. */
export async function prepareFolder(directory: string): Promise<void> {
  for (const name of ['private', 'ephemeral-conversations']) {
    // An agent can only be kept out of what is there when it starts
    await mkdir(await hiddenPath(directory, name), { recursive: true, mode: 0o700 });
  }
  const staging = await hiddenPath(directory, 'staging');
  await mkdir(staging, { recursive: true });
  for (const name of await readdir(staging)) {
    const path = join(staging, name);
    if (await isLeftOver(path, name)) await rm(path, { recursive: true, force: true });
  }
}

/** Never through a link: what lies behind it is not ours to delete. */
function hiddenPath(directory: string, name: string): Promise<string> {
  return safePath(directory, `.sylvent/${name}`, { parents: true, allowDirectory: true });
}

/** Whether a host that crashed has left this behind. */
async function isLeftOver(path: string, name: string): Promise<boolean> {
  if (/^(?:before|index-lock)-/.test(name)) return false; // the research itself recovers from these
  if (!name.startsWith('index-')) return true;
  // Another host may be looking at the research just now, before it finds the folder locked
  const found = await stat(path).catch(nothingIfMissing);
  return found !== null && Date.now() - found.mtimeMs > 60_000;
}
