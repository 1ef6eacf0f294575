import { lstat, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { relativePath } from './format.ts';

export const metadataLimitBytes = 8 * 1024 * 1024;

/**
 * The absolute path of a name in `directory` that leads through no link, for a link could lead out
 * of the project. The last segment may be missing; `parents` makes the folders above it.
 */
export async function safePath(
  directory: string,
  name: string,
  { parents = false, allowDirectory = false }: { parents?: boolean; allowDirectory?: boolean } = {},
): Promise<string> {
  const segments = relativePath(name).split('/');
  const last = segments.pop() as string;
  let path = directory;
  for (const segment of segments) {
    path = join(path, segment);
    let entry = await lstat(path).catch(nothingIfMissing);
    if (!entry && parents) {
      await mkdir(path, { recursive: true }); // which is content when another task was faster
      entry = await lstat(path);
    }
    if (entry && !entry.isDirectory()) throw unsafe(name);
  }
  path = join(path, last);
  const entry = await lstat(path).catch(nothingIfMissing);
  if (!entry || entry.isFile() || (allowDirectory && entry.isDirectory())) return path;
  throw unsafe(name);
}

/** The bytes of one metadata file of the working tree. */
export async function readWorkFile(directory: string, name: string): Promise<Buffer> {
  const file = await safePath(directory, name);
  const { size } = await lstat(file);
  if (size > metadataLimitBytes) {
    throw failure('L_RESOURCE_LIMIT', `元数据超过本实现的 8 MiB 读取预算：${name}`);
  }
  return readFile(file);
}

function unsafe(name: string) {
  return failure('E_PATH', `路径含链接或非普通条目：${name}`);
}
