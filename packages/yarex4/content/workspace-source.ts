import { constants } from 'node:fs';
import { chmod, copyFile, lstat, realpath, writeFile } from 'node:fs/promises';
import { isAbsolute, relative, sep } from 'node:path';
import { failure } from '#base/failure';
import { syncFile } from '#system/write-file';
import { workspaceRelativePath } from '#yarex4/format';
import { safePath } from '#yarex4/safe-path';

/** The workspace path of a file that can stay where it is. What lies in `inputs/` cannot. */
export async function resolveExistingWorkspaceSource(
  directory: string,
  source: string,
): Promise<string | null> {
  try {
    const root = await realpath(directory);
    const found = relative(root, await realpath(source));
    const path = found.split(sep).join('/');
    if (isAbsolute(found) || /^inputs(?:\/|$)/.test(path)) return null;
    await safePath(root, workspaceRelativePath(path));
    return path;
  } catch {
    return null; // whatever is wrong with the source shows when it is copied
  }
}

/** Copies the source to a new file, whose bytes are on the device when this returns. */
export async function stageSource(
  source: string | Uint8Array,
  staged: string,
  mode: number,
): Promise<void> {
  if (typeof source === 'string') {
    const flags = constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE;
    await readUnchanged(source, () => copyFile(source, staged, flags));
  } else {
    await writeFile(staged, source, { flag: 'wx', mode: 0o600 });
  }
  await chmod(staged, mode).catch(() => {}); // some disks know no modes
  await syncFile(staged);
}

/** Runs `read` on a regular file, and fails when somebody wrote to that file meanwhile. */
export async function readUnchanged<T>(source: string, read: () => Promise<T>): Promise<T> {
  const before = await regularFile(source);
  const result = await read();
  const after = await regularFile(source);
  if (before.size !== after.size || before.mtimeNs !== after.mtimeNs || before.ino !== after.ino) {
    throw failure('E_CONCURRENT', '收存期间原文件发生变化，请停止写入后重试。');
  }
  return result;
}

async function regularFile(file: string) {
  const entry = await lstat(file, { bigint: true });
  if (!entry.isFile()) throw failure('E_PATH', '只收存普通文件。');
  return entry;
}
