import { codeOf, failure, messageOf } from '#base/failure';
import { assetPath, digestPattern, workspaceRelativePath } from '#yarex4/format';
import type { FileTarget, GitLocation, Location, Revision } from '#yarex4/types';
import { cachePath } from './cache.ts';
import type { ContentContext } from './context.ts';
import { findInCommit, findInFile, findInGit, findInWorkspace } from './search.ts';

export interface Located {
  readonly state: 'verified' | 'corrupt' | 'absent';
  /** The verified copy on this machine. */
  readonly path: string | null;
  readonly issues: readonly ContentIssue[];
  readonly recovery: 'local-copy' | 'source-only' | 'no-known-copy';
}

export interface ContentIssue {
  readonly code: string;
  readonly message: string;
}

export interface LocateOptions {
  /** Look in this commit instead of the working tree. */
  revision?: Revision | null;
  /** Check every place that is said to hold the file, also once a copy was found. */
  allLocations?: boolean;
  preferCache?: boolean;
}

/** Finds a copy of a file on this machine and verifies it. */
export async function locate(
  context: ContentContext,
  target: FileTarget,
  { allLocations = true, ...options }: LocateOptions = {},
): Promise<Located> {
  if (!digestPattern.test(target.digest) || !Number.isSafeInteger(target.size) || target.size < 0) {
    throw failure('E_FIELD', '文件身份无效。');
  }
  const issues = target.path ? checkPath(target.path) : [];
  const ownPath = issues.length === 0 ? target.path : undefined;
  const changed: ContentIssue[] = []; // counts only when no copy is found
  let path: string | null = null;
  for (const place of listPlaces(context, target, { ...options, ownPath })) {
    if (path && !(place.promised && allLocations)) continue;
    try {
      const copy = await place.search();
      path ??= copy;
    } catch (error) {
      const issue = issueOf(error);
      if (place.promised || !expected.has(issue.code)) issues.push(issue);
      else if (issue.code === 'E_CONTENT_MISMATCH') changed.push(issue);
    }
  }
  if (!path && !issues.some(({ code }) => code === 'E_CONTENT_MISMATCH')) {
    issues.push(...changed.slice(0, 1));
  }
  const corrupt = issues.some(({ code }) => /^E_(?:CONTENT|LOCATION)_MISMATCH$/.test(code));
  return {
    state: path ? 'verified' : corrupt ? 'corrupt' : 'absent',
    path,
    issues,
    recovery: path ? 'local-copy' : target.locations?.length ? 'source-only' : 'no-known-copy',
  };
}

function checkPath(path: string): ContentIssue[] {
  try {
    workspaceRelativePath(path);
    return [];
  } catch (error) {
    return [issueOf(error)];
  }
}

/** What may be wrong with a place that nobody promised to hold the file. */
const expected = new Set(['ENOENT', 'E_CONTENT_MISMATCH', 'E_GIT', 'U_HISTORY']);

interface Place {
  search(): Promise<string | null>;
  /** Its own name, or the record, says that this very file lies there. */
  promised?: boolean;
}

/** In the order in which they are searched. */
function listPlaces(
  context: ContentContext,
  target: FileTarget,
  {
    ownPath,
    revision = null,
    preferCache = false,
  }: Omit<LocateOptions, 'allLocations'> & { ownPath?: string },
): Place[] {
  const onDisk = (path: string): Place => ({ search: () => findInFile(context, target, path) });
  const inCommit = (revision: Revision) => (path: string) => ({
    search: () => findInCommit(context, target, { revision, path }),
  });
  const assetName = assetPath(target.digest);
  const asset = { ...onDisk(assetName), promised: true };
  const cache = onDisk(cachePath(target.digest));
  const moved = {
    search: async () => (await findInWorkspace(context, target))?.file ?? null,
  };
  const workspace = ownPath ? [onDisk(ownPath), moved] : [moved];
  const local = preferCache ? [cache, asset, ...workspace] : [...workspace, asset, cache];
  const paths = ownPath ? [ownPath, assetName] : [assetName];
  return [
    ...(revision ? [cache, ...paths.map(inCommit(revision))] : local),
    ...(target.locations ?? []).filter(isHere).map(({ revision, path }) => ({
      search: () => findInCommit(context, target, { revision, path, cited: true }),
      promised: true,
    })),
    { search: () => findInGit(context, target) },
  ];
}

function isHere(location: Location): location is GitLocation {
  return location.kind === 'git' && !('url' in location && location.url);
}

function issueOf(error: unknown): ContentIssue {
  return { code: codeOf(error) ?? 'U_ACCESS', message: messageOf(error) };
}
