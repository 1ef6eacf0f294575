import { json } from '#yarex4/format';
import type { DocumentFiles } from './document-files.ts';

/** A file that a turn added, edited or removed. */
export interface ChangedFile {
  readonly path: string;
  /** The SHA-256 of what it held afterwards, or before it was removed. */
  readonly object?: string;
  readonly sha256?: string;
  readonly byteSize?: number;
  readonly workspacePath?: string;
  readonly change: 'add' | 'edit' | 'remove';
}

export type StoredChange = Omit<ChangedFile, 'object'>;

export function storedChange({ object, sha256, byteSize = 0, ...file }: ChangedFile): StoredChange {
  const { path, workspacePath, change } = file;
  return { path, sha256: sha256 || object || '', byteSize, workspacePath, change };
}

export function changedFile({ sha256: object, ...file }: StoredChange): ChangedFile {
  return { ...file, object };
}

/** Of very many changes the turn names the first; all of them are in a file. */
export async function keepChanges(
  changes: readonly StoredChange[],
  { files, path }: { files: DocumentFiles; path: string },
): Promise<readonly StoredChange[]> {
  if (changes.length <= 200) return changes;
  await files.place(Buffer.from(json(changes)), {
    path,
    mediaType: 'application/json',
    key: 'files-manifest-',
    rel: 'file',
  });
  return changes.slice(0, 100);
}
