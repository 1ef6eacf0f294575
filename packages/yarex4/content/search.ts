import { join } from 'node:path';
import { failure } from '#base/failure';
import { compareBytes, matches } from '#yarex4/file-identity';
import { safePath } from '#yarex4/safe-path';
import type { FileIdentity, Revision } from '#yarex4/types';
import { cacheBytes } from './cache.ts';
import type { ContentContext } from './context.ts';

// Each search answers with a verified copy or null, and throws what is wrong with what it found.

const blobLimitBytes = 64 * 1024 * 1024;

export async function findInFile(
  context: ContentContext,
  wanted: FileIdentity,
  path: string,
): Promise<string | null> {
  const file = await safePath(context.directory, path);
  const held = await context.files.compare(file, wanted);
  if (held === 'different') throw otherContent();
  if (held === 'pointer') return findInLfs(context, wanted);
  return held === 'same' ? file : null;
}

/** Looks at the whole workspace, and tells also the path there. */
export async function findInWorkspace(
  { directory, files, findPaths }: ContentContext,
  wanted: FileIdentity,
): Promise<{ file: string; path: string } | null> {
  for (const path of await findPaths(wanted.size)) {
    const file = join(directory, path);
    const found = await files.identity(file).catch(() => null); // it has gone, or is not ours to read
    if (found && matches(found, wanted)) return { file, path };
  }
  return null;
}

/** `cited`: the record itself names this place, so that other content there is a fault. */
export async function findInCommit(
  context: ContentContext,
  wanted: FileIdentity,
  { revision, path, cited = false }: { revision: Revision; path: string; cited?: boolean },
): Promise<string | null> {
  const { directory, git } = context;
  const bytes = await git.blob(revision, path, { maxBuffer: blobLimitBytes });
  const held = compareBytes(bytes, wanted);
  if (held === 'same') return cacheBytes(directory, wanted.digest, bytes);
  if (held === 'pointer') return findInLfs(context, wanted);
  if (cited) throw failure('E_LOCATION_MISMATCH', `Git 文件位置内容不符：${path}`);
  return null;
}

/** Looks at every version of every file that git has on this machine. */
export async function findInGit(
  context: ContentContext,
  wanted: FileIdentity,
): Promise<string | null> {
  const { directory, git, findBlobs } = context;
  const { digest, size } = wanted;
  const oids = size <= blobLimitBytes ? await findBlobs(size) : [];
  const atOnce = Math.max(1, Math.floor(blobLimitBytes / (size + 1)));
  for (let start = 0; start < oids.length; start += atOnce) {
    const some = oids.slice(start, start + atOnce);
    const blobs = await git.blobs(some, new Map(some.map((oid) => [oid, { type: 'blob', size }])));
    const bytes = blobs.values().find((found) => compareBytes(found, wanted) === 'same');
    if (bytes) return cacheBytes(directory, digest, bytes);
  }
  return findInLfs(context, wanted);
}

async function findInLfs({ lfs, files }: ContentContext, wanted: FileIdentity) {
  const file = await lfs.find(wanted.digest);
  if (file && (await files.compare(file, wanted)) !== 'same') throw otherContent();
  return file;
}

function otherContent() {
  return failure('E_CONTENT_MISMATCH', '本机候选内容与摘要不符。');
}
