import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { checkRelative } from '#view/text';

/** The full path of what lies in the folder; a link on the way could lead out of it. */
export async function containedPath(folder: string, relative: string): Promise<string> {
  let path = folder;
  for (const part of checkRelative(relative).split('/')) {
    path = join(path, part);
    if ((await lstat(path)).isSymbolicLink()) {
      throw failure('E_PATH', '不读取符号链接。', { path: relative });
    }
  }
  return path;
}

export async function containedFile(folder: string, relative: string): Promise<string> {
  const path = await containedPath(folder, relative);
  if (!(await lstat(path)).isFile()) throw failure('E_PATH', '这不是文件。', { path: relative });
  return path;
}
