import { codeOf, failure } from '#base/failure';
import type { YarexRepository } from '#yarex4/repository';
import { metadataLimitBytes } from '#yarex4/safe-path';
import type { YarexRecord } from '#yarex4/types';
import type { RecordChange } from './walk-commits.ts';

type Core = Pick<YarexRepository, 'git' | 'documents'>;

/** The records in these blobs; git is asked for those that nobody has read yet. */
export async function readRecords(
  { git, documents }: Core,
  oids: Iterable<string>,
): Promise<Map<string, YarexRecord>> {
  const records = new Map<string, YarexRecord>();
  const unread = new Set<string>();
  for (const oid of oids) {
    const known = documents.find(oid);
    if (known) records.set(oid, known as YarexRecord);
    else unread.add(oid);
  }
  const sizes = await git.sizes(unread);
  for (const { type, size } of sizes.values()) {
    if (type !== 'blob') throw irregular();
    if (size > metadataLimitBytes) {
      throw failure('L_RESOURCE_LIMIT', '历史研究元数据超过 8 MiB 读取预算。');
    }
  }
  for await (const [oid, bytes] of git.eachBlob(sizes)) {
    const record = readDocument(documents, { oid, bytes });
    if (record) records.set(oid, record);
  }
  return records;
}

/** The blobs that changes left; fails where one is a link. */
export function blobsOf(changes: readonly RecordChange[]): string[] {
  return changes.flatMap(({ after, mode }) => {
    if (!after) return [];
    if (mode !== '100644' && mode !== '100755') throw irregular();
    return after;
  });
}

function irregular() {
  return failure('E_PATH', '历史研究对象不是普通文件。');
}

/**
 * Null for what is no JSON: someone once committed a record with a conflict in it and mended it
 * later. No version can be had of it, and the research must open all the same.
 */
function readDocument(
  documents: Core['documents'],
  { oid, bytes }: { oid: string; bytes: Uint8Array },
): YarexRecord | null {
  try {
    return documents.read(oid, bytes) as YarexRecord | null;
  } catch (error) {
    if (codeOf(error) === 'E_JSON') return null;
    throw error;
  }
}
