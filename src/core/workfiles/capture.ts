import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { type ByteIdentity, digestFile } from '#system/digest';
import { type InventoryEntry, type InventoryOptions, inventory } from './inventory.ts';
import { safeRelativePath } from './safe-names.ts';

export interface CapturedFile {
  readonly path: string;
  /** SHA-256 of the bytes that are there now, or were there before the file was removed. */
  readonly object: string;
  readonly byteSize: number;
  readonly change?: 'add' | 'edit' | 'remove';
}

export interface CaptureOptions extends InventoryOptions {
  store: { putFile(file: string, options: { preferredPath?: string }): Promise<ByteIdentity> };
  /** Where in the project's working tree the store is to place the files. */
  preferredPrefix?: string;
  /** Tells of each file how it changed, and lists the removed ones, too. */
  trackChanges?: boolean;
}

/** Stores what was added to a folder or changed in it since the inventory `before`. */
export async function captureChanges(
  folder: string,
  before: readonly InventoryEntry[],
  { store, preferredPrefix, trackChanges = false, ignore }: CaptureOptions,
): Promise<CapturedFile[]> {
  const captured: CapturedFile[] = [];
  const used = new Set<string>();
  for (const file of diffWorkspaceChanges(before, await inventory(folder, '', { ignore }))) {
    const { path, change } = file;
    if (change !== 'remove') {
      const options = preferredPrefix
        ? { preferredPath: `${preferredPrefix}/${findPlace(path, used)}` }
        : {};
      const { sha256, byteSize } = await store.putFile(join(folder, path), options);
      captured.push({ path, object: sha256, byteSize, ...(trackChanges && { change }) });
    } else if (trackChanges) {
      captured.push(file);
    }
  }
  return captured;
}

/** A script written for Windows leaves files named `C:\out\a.csv` elsewhere: names, not paths. */
function findPlace(path: string, used: Set<string>): string {
  return safeRelativePath(path.replace(/[\\:]/g, '_'), used);
}

/** What is new or changed, then what is gone, between two inventories; inputs do not count. */
export function diffWorkspaceChanges(
  before: readonly InventoryEntry[] = [],
  after: readonly InventoryEntry[] = [],
): Required<CapturedFile>[] {
  const earlier = new Set(before.map(({ path }) => path));
  const present = new Set(after.map(({ path }) => path));
  return [
    ...findChanged(before, after).map((file) =>
      asChange(file, earlier.has(file.path) ? 'edit' : 'add'),
    ),
    ...before.filter(({ path }) => !present.has(path)).map((file) => asChange(file, 'remove')),
  ].filter(({ path }) => !path.startsWith('inputs/'));
}

/** Which files at or below `relative` are new or changed since the inventory `before`. */
export async function changedSince(
  folder: string,
  relative: string,
  { before }: { before: readonly InventoryEntry[] },
): Promise<string[]> {
  const target = join(folder, relative);
  const present = (await lstat(target)).isDirectory()
    ? await inventory(folder, relative)
    : [{ path: relative, ...(await digestFile(target)) }];
  return findChanged(before, present).map(({ path }) => path);
}

function findChanged(
  before: readonly InventoryEntry[],
  after: readonly InventoryEntry[],
): InventoryEntry[] {
  const digests = new Map(before.map(({ path, sha256 }) => [path, sha256]));
  return after.filter(({ path, sha256 }) => digests.get(path) !== sha256);
}

function asChange(
  { path, sha256, byteSize }: InventoryEntry,
  change: 'add' | 'edit' | 'remove',
): Required<CapturedFile> {
  return { path, object: sha256, byteSize, change };
}
