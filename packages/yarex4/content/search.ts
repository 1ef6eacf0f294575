import { failure } from '#base/failure';
import { compareBytes, compareFile, pointerLimitBytes } from '#yarex4/file-identity';
import type { Git } from '#yarex4/git';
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
  const held = await compareFile(file, wanted);
  if (held === 'different') throw otherContent();
  if (held === 'pointer') return findInLfs(context, wanted);
  return held === 'same' ? file : null;
}

/**
 * Looks in one commit, or in HEAD without one. `cited`: the record itself names this place, so that
 * other content there is a fault.
 */
export async function findInCommit(
  context: ContentContext,
  wanted: FileIdentity,
  { revision, path, cited = false }: { revision: Revision | null; path: string; cited?: boolean },
): Promise<string | null> {
  const { directory, git } = context;
  const commit = revision ?? (await git.revision());
  if (!commit) return null;
  const bytes = await git.blob(commit, path, { maxBuffer: blobLimitBytes });
  const held = compareBytes(bytes, wanted);
  if (held === 'same') return cacheBytes(directory, wanted.digest, bytes);
  if (held === 'pointer') return findInLfs(context, wanted);
  if (cited) throw failure('E_LOCATION_MISMATCH', `Git 文件位置内容不符：${path}`);
  return null;
}

/** Looks at the last versions of a path, on whatever branch they lie. */
export async function findInHistory(
  context: ContentContext,
  wanted: FileIdentity,
  path: string,
): Promise<string | null> {
  const { directory, git } = context;
  const versions = await git.sizes(await listVersions(git, path));
  for (const [oid, { size }] of versions) {
    if (size !== wanted.size) continue;
    const options = { encoding: 'buffer', maxBuffer: blobLimitBytes } as const;
    const bytes = await git.run(['cat-file', 'blob', oid], options);
    if (compareBytes(bytes, wanted) === 'same') {
      return cacheBytes(directory, wanted.digest, bytes);
    }
  }
  // A small version may be the pointer of this file, which Git LFS then knows by its digest.
  const small = Array.from(versions.values()).some(({ size }) => size <= pointerLimitBytes);
  return small ? findInLfs(context, wanted) : null;
}

async function findInLfs({ lfs }: ContentContext, wanted: FileIdentity): Promise<string | null> {
  const file = await lfs.find(wanted.digest);
  if (file && (await compareFile(file, wanted)) !== 'same') throw otherContent();
  return file;
}

/** The blobs that the last 16 commits which touched the path left there. */
async function listVersions(git: Git, path: string): Promise<Set<string>> {
  const log = ['log', '--all', '-16', '--format=', '--raw', '--no-abbrev', '-m', '--', path];
  const versions = new Set<string>();
  for await (const line of git.lines(log)) {
    const oid = /^:\d+ 100\d+ \w+ (\w+)/.exec(line)?.[1]; // a regular file, neither link nor gone
    if (oid) versions.add(oid);
  }
  return versions;
}

function otherContent() {
  return failure('E_CONTENT_MISMATCH', '本机候选内容与摘要不符。');
}
