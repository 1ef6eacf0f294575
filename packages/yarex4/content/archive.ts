import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { codeOf, failure } from '#base/failure';
import { hexOf, identity } from '#yarex4/file-identity';
import { workspaceRelativePath } from '#yarex4/format';
import { safePath } from '#yarex4/safe-path';
import type { FileIdentity } from '#yarex4/types';
import { placeFile, seedLfsIfConfigured } from './cache.ts';
import type { ContentContext, FileCopy } from './context.ts';
import { archiveLegacyAsset, isLegacyRepository } from './legacy-asset.ts';
import { findInWorkspace } from './search.ts';
import { numberedWorkspacePath, sanitizeSegment } from './workspace-paths.ts';
import { readUnchanged, resolveExistingWorkspaceSource, stageSource } from './workspace-source.ts';

export interface ArchiveOptions {
  /** Keep the file as format 4 does; without it the repository's format decides. */
  legacyAsset?: boolean;
  preferredPath?: string;
  /** The folder of a file without a preferred path; `materials` unless given. */
  directory?: string;
  filename?: string;
  /** Fail where other content lies, instead of numbering the name. */
  overwriteIfMismatch?: boolean;
}

export type ArchivedFile = FileIdentity & { readonly path?: string };

/** Takes a file or bytes into the workspace; a file that lies there already stays where it is. */
export async function archive(
  context: ContentContext,
  source: string | Uint8Array,
  options: ArchiveOptions = {},
): Promise<ArchivedFile> {
  const { directory } = context;
  const legacy = options.legacyAsset ?? (await isLegacyRepository(directory));
  if (typeof source === 'string' && !legacy && !options.preferredPath) {
    const path = await resolveExistingWorkspaceSource(directory, source);
    if (path) {
      const found = await readUnchanged(source, () => identity(source));
      return register(context, path, { file: source, identity: found });
    }
  }
  const staging = `.sylvent/staging/${randomUUID()}`;
  const staged = await safePath(directory, staging, { parents: true });
  try {
    await stageSource(source, staged, legacy ? 0o600 : 0o644);
    const copy = { file: staged, identity: await identity(staged) };
    if (legacy) return await archiveLegacyAsset(context, copy);
    const filename = options.filename || (typeof source === 'string' ? basename(source) : '');
    return await archiveCopy(context, copy, { ...options, filename });
  } finally {
    await rm(staged, { force: true });
  }
}

/** Puts the copy where the options want it, or finds out that the workspace holds it already. */
async function archiveCopy(
  context: ContentContext,
  copy: FileCopy,
  { preferredPath, directory = 'materials', filename, overwriteIfMismatch }: ArchiveOptions,
): Promise<ArchivedFile> {
  if (!preferredPath && !filename) {
    const twin = await findInWorkspace(context, copy.identity);
    if (twin) return register(context, twin.path, { ...copy, file: twin.file });
  }
  const name = filename
    ? sanitizeSegment(filename)
    : `blob-${hexOf(copy.identity.digest).slice(0, 12)}`;
  const base = preferredPath || `${directory}/${name}`;
  for (let index = 1; ; index++) {
    const path = workspaceRelativePath(numberedWorkspacePath(base, index));
    const file = await safePath(context.directory, path, { parents: true }).catch((error) => {
      if (codeOf(error) === 'E_PATH' && index < 1000) return null; // a folder or a link has the name
      throw error;
    });
    if (!file) continue;
    const held = await placeFile(copy, file);
    if (held === 'same') return register(context, path, { ...copy, file });
    if (held === 'pointer') return register(context, path, copy);
    if (held === 'different' && overwriteIfMismatch) {
      throw failure('E_CONTENT_MISMATCH', `目标工作区路径已存在不同内容：${path}`);
    }
  }
}

async function register(
  context: ContentContext,
  path: string,
  copy: FileCopy,
): Promise<ArchivedFile> {
  await seedLfsIfConfigured(context, path, copy);
  return { ...copy.identity, path };
}
