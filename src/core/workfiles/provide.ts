import { lstat, mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure } from '#base/failure';
import { cloneFile } from '#core/files';
import { digestFile } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { containedPath } from './contained-path.ts';
import { assertPortableRelative } from './safe-names.ts';

/** Finds a local file that holds the bytes of a SHA-256, if there is one. */
export interface ObjectSource {
  find(sha256: string): Promise<string | null>;
}

export interface Placement {
  folder: string;
  path: string;
}

/** Copies stored bytes to a path in the folder, in place of whatever lies there. */
export async function provide(
  store: ObjectSource,
  sha256: string,
  { folder, path }: Placement,
): Promise<string> {
  const stored = await store.find(sha256);
  if (!stored) throw failure('U_CONTENT_ABSENT', `输入的字节不在本机：${sha256}`);
  const target = await findPlace(folder, path);
  await mkdir(dirname(target), { recursive: true });
  await rm(target, { recursive: true, force: true });
  await cloneFile(stored, target);
  if ((await digestFile(target)).sha256 !== sha256) {
    await rm(target); // by its size alone, the next run would take it for the input
    throw failure('E_CONTENT_MISMATCH', `输入的字节已损坏：${sha256}`);
  }
  return target;
}

/** Like `provide`, but keeps a copy of the expected size, without reading it. */
export async function ensureProvided(
  store: ObjectSource,
  sha256: string,
  { byteSize, ...placement }: Placement & { byteSize?: number },
): Promise<string> {
  const target = await findPlace(placement.folder, placement.path);
  return (await needsProvide(target, byteSize)) ? provide(store, sha256, placement) : target;
}

/** Whether a copy is missing, is no file of its own or was cut short by a crash. */
export async function needsProvide(file: string, expectedSize?: number): Promise<boolean> {
  const stats = await lstat(file).catch(nothingIfMissing);
  if (!stats?.isFile()) return true;
  return Number.isSafeInteger(expectedSize) && stats.size !== expectedSize;
}

/** A run may have left a link in place of a folder: what lies beyond it is not ours to replace. */
async function findPlace(folder: string, path: string): Promise<string> {
  const parent = dirname(assertPortableRelative(path));
  if (parent !== '.') await containedPath(folder, parent).catch(nothingIfMissing);
  return join(folder, path);
}
