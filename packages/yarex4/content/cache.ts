import { constants } from 'node:fs';
import { copyFile, link, lstat, rename, rm } from 'node:fs/promises';
import { codeOf, failure } from '#base/failure';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { temporaryPath, writeAtomic } from '#system/write-file';
import { compareFile, hexOf, identity, matches } from '#yarex4/file-identity';
import { safePath } from '#yarex4/safe-path';
import type { ContentContext, FileCopy } from './context.ts';

/** Where a repository keeps its own copy of a file, whatever becomes of the user's. */
export function cachePath(digest: string): string {
  return `.sylvent/state/content/${hexOf(digest)}`;
}

/**
 * Keeps a file. Where the disk cannot share content between files, the kept copy is a second name of
 * the same file and changes when the user edits that in place; the next verified copy replaces it.
 */
export async function cacheContent(directory: string, copy: FileCopy): Promise<string> {
  const cached = await safePath(directory, cachePath(copy.identity.digest), { parents: true });
  if (await isOneFile(copy.file, cached)) return cached; // it may be large: not read again
  if ((await placeFile(copy, cached, cloneOrLink)) === 'same') return cached;
  if (!matches(await identity(copy.file), copy.identity)) {
    throw failure('E_CONTENT_MISMATCH', '本机内容缓存损坏，未覆盖。');
  }
  const fresh = temporaryPath(cached);
  try {
    await cloneOrLink(copy.file, fresh);
    await rename(fresh, cached);
  } finally {
    await rm(fresh, { force: true });
  }
  return cached;
}

/** Keeps verified bytes, in place of whatever was kept for them. */
export async function cacheBytes(
  directory: string,
  digest: string,
  bytes: Uint8Array,
): Promise<string> {
  const cached = await safePath(directory, cachePath(digest), { parents: true });
  await writeAtomic(cached, bytes, 0o600);
  return cached;
}

/** Keeps the content of a path, also with Git LFS where that tracks the path. */
export async function seedLfsIfConfigured(
  { directory, lfs }: ContentContext,
  path: string,
  copy: FileCopy,
): Promise<void> {
  await cacheContent(directory, copy);
  await lfs.add(path, copy.file);
}

/** Puts a copy where no file lies yet, and compares what lies there then with it. */
export async function placeFile(
  { file, identity }: FileCopy,
  target: string,
  place = linkOrCopy,
): ReturnType<typeof compareFile> {
  try {
    await place(file, target);
    return 'same';
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    return compareFile(target, identity);
  }
}

/** Copies from one disk to another, and on disks without hard links, such as most memory sticks. */
async function linkOrCopy(source: string, target: string): Promise<void> {
  try {
    await link(source, target);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') throw error;
    await copyFile(source, target, constants.COPYFILE_EXCL);
  }
}

async function isOneFile(a: string, b: string): Promise<boolean> {
  const stats = [a, b].map((file) => lstat(file, { bigint: true }).catch(nothingIfMissing));
  const [one, other] = await Promise.all(stats);
  return one !== null && one?.ino === other?.ino && one?.dev === other?.dev;
}

async function cloneOrLink(source: string, target: string): Promise<void> {
  try {
    await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') throw error;
    await linkOrCopy(source, target);
  }
}
