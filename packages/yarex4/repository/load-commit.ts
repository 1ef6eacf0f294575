/*
 * Builds a context from the Git objects of one commit, without touching the working tree. Paths
 * are listed first, then turns come from the shelf and other documents from the cache, and only
 * what both lack is fetched from Git, in one batch. The builder then receives each path with a
 * function that yields its document or throws, so one bad file is tied to its own path. Only a
 * full read takes turns from the shelf and puts them back.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { failure } from '#yarex4/format';
import type { Git, TreeEntry } from '#yarex4/git';
import { metadataLimitBytes } from '#yarex4/safe-path';
import type { Context, Revision } from '#yarex4/types';
import { assertReadable, ContextBuilder } from './context-builder.ts';
import type { DocumentCache } from './document-cache.ts';
import { isMetadata, parseMetadataPath } from './metadata-paths.ts';
import type { TurnShelf } from './turn-shelf.ts';

export interface CommitSource {
  readonly git: Git;
  readonly documents: DocumentCache;
  readonly shelf: TurnShelf;
}

/** Reads the record as one commit holds it: all of it, or only the files below `names`. */
export async function loadCommit(
  source: CommitSource,
  { revision, names }: { revision: Revision; names?: readonly string[] },
): Promise<Context> {
  // Only missing `names` mean the whole record; an empty list reads nothing.
  const listings = (names ?? ['yarex']).map((name) => source.git.entries(revision, name));
  const entries = (await Promise.all(listings)).flat().filter(({ path }) => isMetadata(path));
  const regular = entries.filter(isRegular);
  const isTurn = ({ path }: TreeEntry) => Boolean(parseMetadataPath(path)?.turn);
  const taken = await source.shelf.take(names ? [] : regular.filter(isTurn));
  const read = await fetchDocuments(
    source,
    regular.flatMap(({ oid }) => (taken.has(oid) ? [] : oid)),
  );
  const builder = new ContextBuilder();
  const turns = new Map<string, object>();
  // Runs over all entries and not just the regular ones, so that a link in the place of a document
  // raises an error for its path instead of vanishing.
  for (const [index, entry] of entries.entries()) {
    const { oid, path } = entry;
    builder.add(path, () => {
      if (!isRegular(entry)) throw failure('E_PATH', `目标不是普通文件：${path}`);
      const document = taken.get(oid) ?? read(oid, path);
      if (isTurn(entry)) turns.set(oid, Object(document));
      return document;
    });
    // Yields after entries 500, 1000 and so on, as `index` starts at 0.
    if (index % 500 === 499) await nextTurn(); // a large research must not hold up other requests
  }
  // A partial read knows only some of the turns, so it must not replace what the shelf holds.
  if (!names) await source.shelf.put(turns);
  return builder.finish(revision);
}

/** Asks git for the objects that no other commit has brought yet. */
export async function fetchDocuments(
  { git, documents }: CommitSource,
  oids: readonly string[],
): Promise<(oid: string, path: string) => unknown> {
  // The map also folds equal ids into one: two paths with the same content cost one fetch.
  const known = new Map<string, unknown>(oids.map((oid) => [oid, documents.find(oid)]));
  const sizes = await git.sizes([...known].flatMap(([oid, document]) => (document ? [] : oid)));
  // Blobs above the limit are never loaded, but their size stays in `sizes`, where the reader
  // below finds it.
  const readable = [...sizes].filter(([, { size }]) => size <= metadataLimitBytes);
  for await (const [oid, bytes] of git.eachBlob(new Map(readable))) {
    known.set(oid, readDocument(documents, { oid, bytes }));
  }
  return (oid, path) => {
    // A document from the cache has no entry in `sizes` and counts as 0, so it passes.
    assertReadable(path, sizes.get(oid)?.size ?? 0);
    const document = known.get(oid);
    // A parse error was stored as the value, so every path with this content throws it anew.
    if (document instanceof Error) throw document;
    return document;
  };
}

/** What is wrong with a file counts only when somebody reads its path. */
function readDocument(
  documents: DocumentCache,
  { oid, bytes }: { oid: string; bytes: Uint8Array },
): unknown {
  try {
    return documents.read(oid, bytes);
  } catch (error) {
    return error;
  }
}

/**
 * Lets through plain and executable files; a symbolic link is also a blob but has mode 120000.
 */
function isRegular({ type, mode }: TreeEntry): boolean {
  return type === 'blob' && (mode === '100644' || mode === '100755');
}
