import type { HistoryEntry, HistoryVersion } from '#research/history';
import { outlineOf } from '#view/outline';
import type { ProjectedRecord } from '#view/projected-record';
import type { Entity, Outline } from '#view/research-graph';
import type { YarexRecord } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import type { Projector } from './projector.ts';

/** A record with all its versions as readers see them. */
export interface IndexedRecord extends Entity {
  /** By version handle; the record as it lies in the working tree by its id. */
  readonly shown: ReadonlyMap<string, ShownVersion>;
}

export interface ShownVersion {
  readonly record: ProjectedRecord;
  readonly outline: Outline;
}

interface Source {
  readonly history: HistoryEntry;
  /** As it lies in the working tree; undefined once it is removed. */
  readonly stored: YarexRecord | undefined;
  /** The record as it was indexed last: its versions are the same. */
  readonly before: IndexedRecord | undefined;
  readonly projector: Projector;
}

/** Null when no commit holds a readable version of it. */
export function indexRecord({ history, stored, before, projector }: Source): IndexedRecord | null {
  const shown = new Map<string, ShownVersion>();
  let last: HistoryVersion | undefined;
  for (const version of history.list) {
    const past = before?.shown.get(version.id) ?? showPast(version, projector);
    if (!past) continue;
    shown.set(version.id, past);
    last = version;
  }
  if (!last) return null;
  const { id, raw, revision } = last;
  const entity = {
    id: raw.id,
    type: raw.type,
    versions: [...shown.keys()],
    current: stored ? [id] : [],
    heads: stored ? [id] : [raw.id],
    removed: !stored,
  };
  if (!stored) shown.set(raw.id, show(projector.projectRemoval(history.changedRevision)));
  else if (stored === raw) shown.set(raw.id, shown.get(id) as ShownVersion);
  else shown.set(raw.id, show(projector.project(stored, revision)));
  return { ...entity, shown };
}

/**
 * Null for what is no record: someone committed it by hand and mended it later, and the research
 * must open all the same.
 */
function showPast({ raw, revision }: HistoryVersion, projector: Projector): ShownVersion | null {
  try {
    return show(projector.project(validateFormat(raw), revision));
  } catch {
    return null;
  }
}

function show(record: ProjectedRecord): ShownVersion {
  return { record, outline: outlineOf(record) };
}
