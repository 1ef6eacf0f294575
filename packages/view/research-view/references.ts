/*
 * Turns the citations of a record into the references shown beside it. Each citation is first
 * resolved to a target, which is either an object of the research or a run that is over; what
 * cannot be resolved is still returned, marked as missing. Objects are described as they stand now
 * and compared with the version that was cited, whereas a run is described by its own record and
 * the task it ran.
 */
import { mapFetched } from '#base/fetched';
import { filled } from '#base/filled';
import type { RefView } from '#view/board';
import { groupOf } from '#view/content';
import type { Cite } from '#view/projected-record';
import type { Entity } from '#view/research-graph';
import { saysSame } from './changed-basis.ts';
import { describeVersion, titleOf } from './description.ts';
import { quoteState } from './quote-state.ts';
import { findOf, findRecord, type ViewRoom, versionOf } from './view-room.ts';

/** Cites a version of a record, or the record as it stands. */
export type RecordCite = Cite & { readonly record: string };

export function isRecordCite(cite: Cite): cite is RecordCite {
  return cite.record !== undefined;
}

export function refViews(room: ViewRoom, cites: readonly Cite[]): readonly RefView[] {
  // Citations without a record are dropped, so the position of a reference may differ from that of
  // its citation.
  return mapFetched(cites.filter(isRecordCite), (cite) => refView(room, cite));
}

export function refView(room: ViewRoom, cite: RecordCite): RefView {
  const { record, as, locator } = cite;
  const group = groupOf(as);
  const target = findTarget(room, record);
  // Being known to the graph is enough; only otherwise is the record looked up, and one that
  // cannot be had counts as missing.
  const isHere = target && (room.source.graph.has(record) || findRecord(room, record));
  if (!isHere) return { record, as, group, missing: true };
  const { id, type: kind } = target;
  // The two kinds of target are told apart by `entity`, which a run does not have.
  const details = 'entity' in target ? viewObject(room, cite, target.entity) : viewRun(room, id);
  return { id, record, as, group, kind, ...details, ...(locator && { locator }) };
}

export type Target =
  | { readonly type: string; readonly id: string; readonly entity: Entity }
  | { readonly type: 'execution-end'; readonly id: string; readonly record: string };

/** What a cited id points at: an object of the research, or a run that is over. */
export function findTarget({ source: { graph } }: ViewRoom, id: string): Target | null {
  const entity = graph.entity(id);
  if (!entity) return null;
  if (entity.type !== 'execution') return { type: entity.type, id: entity.id, entity };
  // The id of an execution stands for its first current version, while the handle of a version
  // stands for itself.
  const record = id === entity.id ? entity.current[0] : id;
  // A run that goes on has no target, so a citation of it is shown as missing until it is cited by
  // a version that is over.
  if (!record || graph.outline(record)?.state === 'running') return null;
  return { type: 'execution-end', id: record, record };
}

function viewRun(room: ViewRoom, version: string): Partial<RefView> {
  const { task = '', start, status } = findOf(room, version, 'execution-end')?.body ?? {};
  // The task is read in the version that was run, so a later change of its title does not show
  // here. If it cannot be found, the title is left empty.
  const title = findOf(room, task, 'task')?.body.title ?? '';
  return { title, experimentId: room.source.graph.rootOf(task), runId: start, status };
}

/** As it is now; once it is removed, as it was when it was cited. */
function viewObject(
  room: ViewRoom,
  { record, as, locator }: RecordCite,
  { type, current, removed }: Entity,
): Partial<RefView> {
  const { source } = room;
  const cited = versionOf(room, record);
  // With no current version left, the cited one is described instead.
  const shown = current[0] ?? cited;
  // A different handle is not enough: if only the tags changed, both versions say the same and the
  // reference gets no state. Among the states removal comes first, then parallel versions, then an
  // update.
  const isUpdated = shown !== cited && !saysSame(source.record(cited), source.record(shown));
  // Grounding matters only where the card relies on the target: an ungrounded card cited as
  // `mention` is not flagged, one cited as `basis` is. It is judged by the cited version, not by
  // the one shown.
  const needsGround = groupOf(as) === 'basis' && groundedTypes.has(type);
  return {
    title: titleOf(source.record(shown)),
    ...describeVersion(room, shown),
    ...filled({
      state: removed ? 'removed' : current.length > 1 ? 'parallel' : isUpdated && 'updated',
      ungrounded: needsGround && !source.graph.grounded(cited),
      quoteState: type === 'material' && locator?.quote && quoteState(room, cited, locator),
    }),
  };
}

/**
 * Other kinds, such as materials, are never marked as ungrounded.
 */
const groundedTypes = new Set(['card', 'observation', 'assessment']);
