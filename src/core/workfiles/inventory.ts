import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { byteOrder } from '#base/byte-order';
import type { ByteIdentity } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { skippedFolders } from '#yarex4/skipped-folders';
import { digestFiles } from './digest-files.ts';

export interface InventoryEntry extends ByteIdentity {
  /** Relative to the inventoried folder, whatever the prefix. */
  readonly path: string;
}

export interface InventoryOptions {
  /** Leaves out a file, or a folder with all that it holds. */
  ignore?: (path: string) => boolean;
}

/** Every regular file below `folder/prefix`, in byte order; links are not followed. */
export async function inventory(
  folder: string,
  prefix = '',
  { ignore = () => false }: InventoryOptions = {},
): Promise<InventoryEntry[]> {
  const paths = await listFiles(folder, { prefix, ignore });
  const identities = await digestFiles(paths.map((path) => `${folder}/${path}`));
  return paths
    .flatMap((path, index) => {
      const identity = identities[index];
      return identity ? [{ path, ...identity }] : [];
    })
    .sort((a, b) => byteOrder(a.path, b.path));
}

/** Whether a folder can be built again, or belongs to the record or the host. */
export async function isCacheDirectory(folder: string, name: string): Promise<boolean> {
  if (cacheNames.has(name)) return true;
  const entries = await readdir(join(folder, name), { withFileTypes: true }).catch(() => []);
  return holdsPackages(entries);
}

/** The same files by their paths only, in the order in which the folders list them. */
export async function listFiles(
  root: string,
  { prefix = '', ignore = () => false }: InventoryOptions & { prefix?: string } = {},
): Promise<string[]> {
  const files: string[] = [];
  const folders = [prefix]; // grows while it is walked
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((error) => {
      if (prefix && folder === prefix) throw error; // it was asked for by name
      return nothingIfMissing(error);
    });
    if (!entries || (folder !== prefix && holdsPackages(entries))) continue;
    for (const entry of entries) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (ignore(path)) continue;
      if (entry.isDirectory() && !cacheNames.has(entry.name)) folders.push(path);
      if (entry.isFile() && entry.name !== '.DS_Store') files.push(path);
    }
  }
  return files;
}

const cacheNames = new Set([...skippedFolders, '.tox', '.nox', '.parcel-cache', '.next']);

/** Whether these are the entries of a Python environment or of a folder of installed packages. */
function holdsPackages(entries: readonly Dirent[]): boolean {
  return entries.some(
    (entry) =>
      entry.name === 'pyvenv.cfg' ||
      (entry.isDirectory() && /\.(?:dist|egg)-info$/.test(entry.name)),
  );
}
