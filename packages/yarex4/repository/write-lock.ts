import { randomUUID } from 'node:crypto';
import { open, readFile, rm } from 'node:fs/promises';
import { codeOf, failure } from '#base/failure';
import { thisProcess } from '#system/process-identity';
import { json } from '#yarex4/format';
import { safePath } from '#yarex4/safe-path';
import { parseJson } from '#yarex4/strict-json';

export const lockName = '.sylvent/state/yarex-write.lock';

/**
 * Keeps every other writer out of the repository while `operation` runs. A lock that a crash left
 * behind is never taken over: what that writer did to the files has to be looked at first, which
 * `recoverWrites` does when the research is opened.
 */
export async function withWriteLock<T>(directory: string, operation: () => Promise<T>): Promise<T> {
  const file = await safePath(directory, lockName, { parents: true });
  const token = randomUUID();
  await createLock(file, json({ ...thisProcess(), token }));
  try {
    return await operation();
  } finally {
    const lock = parseJson(await readFile(file)) as { token?: unknown } | null;
    if (lock?.token === token) await rm(file);
  }
}

async function createLock(file: string, text: string): Promise<void> {
  const handle = await open(file, 'wx', 0o600).catch((error) => {
    if (codeOf(error) !== 'EEXIST') throw error;
    throw failure(
      'E_CONCURRENT',
      '另一个 YAREX 操作持有写锁；异常退出后请先核实现场再移除遗留锁。',
    );
  });
  try {
    await handle.writeFile(text);
  } catch (error) {
    await rm(file);
    throw error;
  } finally {
    await handle.close();
  }
}
