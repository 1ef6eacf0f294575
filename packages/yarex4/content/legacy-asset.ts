/*
 * Tells a format 4 repository by its manifest, and archives a staged copy there under the path
 * that its digest gives, keeping the content locally as well.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { assetPath } from '#yarex4/format';
import { safePath } from '#yarex4/safe-path';
import type { FileIdentity } from '#yarex4/types';
import { cacheContent, placeFile, seedLfsIfConfigured } from './cache.ts';
import type { ContentContext, FileCopy } from './context.ts';

/** Whether the repository still has format 4, which keeps files by their digest under `yarex/`. */
export async function isLegacyRepository(directory: string): Promise<boolean> {
  try {
    const manifest = await readFile(join(directory, 'yarex/manifest.json'), 'utf8');
    return JSON.parse(manifest).format === 'yarex.repository/4';
  } catch {
    // A missing or malformed manifest ends here too, so `archive` then goes on with ordinary
    // workspace paths.
    return false;
  }
}

export async function archiveLegacyAsset(
  context: ContentContext,
  copy: FileCopy,
): Promise<FileIdentity> {
  const path = assetPath(copy.identity.digest);
  const file = await safePath(context.directory, path, { parents: true });
  const held = await placeFile(copy, file);
  // The placed file is handed on, so a cache entry that is already the same inode needs no
  // reading; beside a pointer, only the staged copy has the bytes.
  if (held === 'same') await cacheContent(context.directory, { ...copy, file });
  else if (held === 'pointer') await seedLfsIfConfigured(context, path, copy);
  else throw failure('E_CONTENT_MISMATCH', '已有摘要路径内容损坏，保留现场，未覆盖。');
  return copy.identity;
}
