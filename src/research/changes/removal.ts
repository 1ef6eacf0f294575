/*
 * Removes objects from the research and brings them back, each time in a single commit that also
 * adjusts the canvases. Removal takes along the relations that cite an object, and fixes the
 * references of other records to its last version. Restoring looks up the last versions, adds the
 * relations that went in the same commit, and puts everything on the current canvas again. It
 * depends on that shared commit to tell which relations belong together with an object.
 */
import { failure } from '#base/failure';
import { activityMessage } from '#research/records/activity-message';
import { addToCanvas } from '#research/records/canvas-member';
import type { ResearchRoom } from '#research/research-room';
import type { Author } from '#view/projected-record';
import { versionHandle } from '#view/version-handle';
import { isCanvasFormat, isRecordFormat } from '#yarex4/format';
import type { Canvas, YarexRecord } from '#yarex4/types';
import { currentId, fixReferences } from './removal/references.ts';
import { findRestorable } from './removal/restorable.ts';

type Room = Pick<ResearchRoom, 'canvas' | 'commit' | 'entity' | 'human'> &
  Parameters<typeof fixReferences>[0] &
  Parameters<typeof findRestorable>[0];

export interface Removal {
  /** What may be removed. */
  readonly types: readonly string[];
  readonly author?: Author;
  readonly reason?: string;
}

/** Removes objects, with the relations that end at them. Git keeps them all. */
export async function removeMany(
  room: Room,
  ids: readonly string[],
  { types, author = room.human(), reason = '移除当前研究对象，保留 Git 历史' }: Removal,
): Promise<{ deletedIds: readonly string[]; record: string | null }> {
  // Empty ids are dropped here, and `isCiting` depends on it: `currentId` gives '' for a reference
  // to a fixed version, which must never count as removed.
  const named = new Set(ids.filter(Boolean));
  // An unknown id gives undefined, not false, and is skipped like one that is already gone.
  const deletedIds = [...named].filter((id) => room.entity(id, types)?.removed === false);
  const [first] = deletedIds;
  if (!first) {
    // A single id has to work, while a longer list may come to nothing; an empty list passes
    // without an error.
    if (named.size === 1) throw failure('E_INPUT', '对象不存在或已移除。');
    return { deletedIds, record: null };
  }
  const deleted = new Set(deletedIds);
  const isRemoved = (id: string) => deleted.has(id);
  // Relations that cite a removed object go with it; other records stay and get new references.
  const { relations = [], objects = [] } = Object.groupBy(
    room.context.records.values().filter((record) => isCiting(record, isRemoved)),
    kindOf,
  );
  const fixed = await fixReferences(room, objects, { isRemoved });
  const removed = deleted.union(new Set(relations.map(({ id }) => id)));
  const canvases = room.context.canvases.values().filter(({ format }) => isCanvasFormat(format));
  // Everything goes into one commit, so no revision has a record or canvas that still points to
  // what is gone. `findRestorable` later matches relations to objects by this revision.
  const revision = await room.commit(
    {
      remove: [...removed],
      records: fixed.map(({ id, refs }) => ({ id, refs })),
      canvases: Array.from(canvases, (canvas) => takeFrom(canvas, removed)),
    },
    { message: activityMessage(reason, author) },
  );
  return { deletedIds, record: versionHandle(first, revision) };
}

function isCiting({ id, format, refs }: YarexRecord, isRemoved: (id: string) => boolean): boolean {
  // A reference to a fixed version stays readable after the removal, so it does not make a record
  // citing.
  return isRecordFormat(format) && !isRemoved(id) && refs.map(currentId).some(isRemoved);
}

function kindOf({ type }: YarexRecord): 'relations' | 'objects' {
  return type === 'relation' ? 'relations' : 'objects';
}

function takeFrom(canvas: Canvas, removed: ReadonlySet<string>): Canvas {
  const { objects, relations } = canvas;
  // A canvas without a `relations` member stays without one.
  return {
    ...canvas,
    objects: objects.filter(({ id }) => !removed.has(id)),
    ...(relations && { relations: relations.filter((id) => !removed.has(id)) }),
  };
}

/** Brings removed objects back as they were, with the relations that went with them. */
export async function restoreMany(
  room: Room,
  ids: readonly string[],
  { author = room.human() }: { author?: Author } = {},
): Promise<{ restoredIds: readonly string[]; record: string | null }> {
  const { context, canvas } = room;
  const named = new Set(ids);
  const lastVersions = await findRestorable(room, named);
  // May hold more than was asked for, as relations come along; `restoredIds` below reports only
  // the named ones, in the given order.
  const restoring = new Set(lastVersions.map(({ id }) => id));
  const restoredIds = [...named].filter((id) => restoring.has(id));
  const [first] = restoredIds;
  if (!first) {
    // Unlike in `removeMany`, an empty list is refused too.
    if (named.size <= 1) throw failure('E_INPUT', '没有可恢复的对象。');
    return { restoredIds, record: null };
  }
  // A target counts as removed if it is neither present nor coming back now. A child restored
  // without its parent thus refers to the last version of the parent, while two cards restored
  // together keep their plain references.
  const records = await fixReferences(room, lastVersions, {
    isRemoved: (id) => !context.records.has(id) && !restoring.has(id),
  });
  const revision = await room.commit(
    {
      records: records.map(({ format: _, ...record }) => record), // takes that of the repository
      canvases: canvas ? [putOn(canvas, records)] : [],
    },
    { message: activityMessage('恢复研究对象', author), restoring },
  );
  return { restoredIds, record: versionHandle(first, revision) };
}

/** Relations come last, for a canvas shows only those between objects that it shows. */
function putOn(canvas: Canvas, records: readonly YarexRecord[]): Canvas {
  const { relations = [], objects = [] } = Object.groupBy(records, kindOf);
  // When `addToCanvas` gives nothing, the canvas so far is carried on unchanged.
  const add = (shown: Canvas, record: YarexRecord) => addToCanvas(shown, record) ?? shown;
  return [...objects, ...relations].reduce(add, canvas);
}
