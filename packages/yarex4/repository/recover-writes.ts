import { lstat, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { isGone } from '#system/process-identity';
import type { Git } from '#yarex4/git';
import { lockMark } from '#yarex4/git/user-index';
import { safePath } from '#yarex4/safe-path';
import { storeFolder, writerFile } from './file-changes.ts';
import { lockName } from './write-lock.ts';

/**
 * Puts back what a program left half done that was killed or lost its power, so that the research
 * is as it was before and can be changed again. A writer that may still run is left alone.
 */
export async function recoverWrites(git: Git): Promise<void> {
  const staging = join(git.directory, storeFolder);
  const names = (await readdir(staging).catch(nothingIfMissing)) ?? [];
  for (const name of names.filter((each) => each.startsWith('before-'))) {
    const store = join(staging, name);
    if (await isAbandoned(join(store, writerFile))) await undo(git, store);
  }
  for (const name of names.filter((each) => each.startsWith(lockMark))) {
    if (await isAbandoned(join(staging, name))) await unlockIndex(git, join(staging, name));
  }
  const lock = join(git.directory, lockName);
  if (await isAbandoned(lock)) await rm(lock, { force: true });
}

/** Removes the lock of the user's index if it is ours, and not that of a command of git. */
async function unlockIndex(git: Git, mark: string): Promise<void> {
  const lock = join(git.directory, '.git/index.lock');
  const [ours, found] = await Promise.all([stat(mark), stat(lock).catch(nothingIfMissing)]);
  if (found?.ino === ours.ino && found.dev === ours.dev) await rm(lock, { force: true });
  await rm(mark, { force: true });
}

async function undo(git: Git, store: string): Promise<void> {
  const [old, added] = await Promise.all([listFiles(store, 'old'), listFiles(store, 'new')]);
  const touched = [...old, ...added];
  // Once the commit stood, everything was done: only what differs from it is half done.
  const changed = new Set(touched.length > 0 ? await git.changes(touched) : []);
  for (const name of added.filter((each) => changed.has(each))) {
    await rm(join(git.directory, name), { force: true });
  }
  for (const name of old.filter((each) => changed.has(each))) {
    const file = await safePath(git.directory, name, { parents: true });
    await rename(join(store, 'old', name), file).catch(nothingIfMissing); // another program was faster
  }
  await rm(store, { recursive: true, force: true });
}

async function listFiles(store: string, folder: string): Promise<string[]> {
  const root = join(store, folder);
  if (!(await lstat(root).catch(nothingIfMissing))) return [];
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => !entry.isDirectory());
  return files.map(({ parentPath, name }) =>
    relative(root, join(parentPath, name)).split(sep).join('/'),
  );
}

/** Whether the process that this file names is certain to run no more. */
async function isAbandoned(file: string): Promise<boolean> {
  try {
    return isGone(JSON.parse(await readFile(file, 'utf8')));
  } catch {
    return false; // nothing is there, or nothing that tells who wrote it
  }
}
