/*
 * Builds the index entries for a given set of ids from the working tree, the history and the
 * previous index. `takeSnapshot` passes the ids that differ and merges the outcome into what it
 * had, where null deletes an entry. A failure on one id rejects the whole run, so no partial index
 * gets out.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { failure } from '#base/failure';
import { type HistoryEntry, indexedTypes } from '#research/history';
import { isRecordFormat } from '#yarex4/format';
import type { YarexRecord } from '#yarex4/types';
import { assertValid } from './damage.ts';
import { type IndexedRecord, indexRecord } from './index-record.ts';
import type { Projector } from './projector.ts';

interface Sources {
  /** The working tree. */
  readonly records: ReadonlyMap<string, YarexRecord>;
  readonly history: ReadonlyMap<string, HistoryEntry>;
  readonly before: ReadonlyMap<string, IndexedRecord> | undefined;
  readonly projector: Projector;
}

/** Reads these records anew; null stands for one that the research does not show. */
export async function indexRecords(
  ids: Iterable<string>,
  sources: Sources,
): Promise<ReadonlyMap<string, IndexedRecord | null>> {
  const index = new Map<string, IndexedRecord | null>();
  for (const id of ids) {
    index.set(id, readRecord(id, sources));
    if (index.size % 100 === 0) await nextTurn(); // others have requests to answer
  }
  return index;
}

function readRecord(
  id: string,
  { records, history, before, projector }: Sources,
): IndexedRecord | null {
  const stored = records.get(id);
  // Comes before the validation, so that a record of a type that is not indexed cannot stop the
  // research from opening.
  if (stored && !isShown(stored)) return null;
  if (stored) assertValid(stored);
  // A removed record has no `stored` but still a history, and is indexed as a removal; an id with
  // neither yields null.
  const versions = history.get(id);
  const source = { stored, before: before?.get(id), projector };
  const record = versions ? indexRecord({ ...source, history: versions }) : null;
  // `ResearchState` catches this code on its first pass and reads again inside `mutate`, since the
  // commit may just be under way.
  if (stored && !record) throw uncommitted(id);
  return record;
}

function isShown({ format, type }: YarexRecord): boolean {
  return isRecordFormat(format) && indexedTypes.has(type);
}

function uncommitted(id: string) {
  const message = '存在尚未提交的新研究对象，请先通过 Git 检查保存。';
  return failure('W_DIRTY_WORKTREE', message, { id });
}
