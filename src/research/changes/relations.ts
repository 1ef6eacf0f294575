/*
 * Creates relations between two objects and changes their meaning or kind. Both ways save a
 * relation record and then read the edge back from the view, so callers get what the board shows,
 * not the record itself. The ends are fixed at creation; an update touches the body alone.
 */
import { failure } from '#base/failure';
import { newRecord } from '#research/records/new-record';
import type { ResearchRoom } from '#research/research-room';
import type { BoardEdge } from '#view/board';
import type { Author } from '#view/projected-record';
import { isType } from '#yarex4/types';

export interface RelationInput {
  readonly from: string;
  readonly to: string;
  readonly meaning?: string;
  /** Empty for a relation of no special kind. */
  readonly type?: string;
}

const anyKind = 'related';

type Room = Pick<ResearchRoom, 'context' | 'nativeTarget' | 'read' | 'saveRecord'>;

/** Joins two objects as they stand, in whatever version. */
export async function relateRaw(
  room: Room,
  { from, to, meaning = '', type }: RelationInput,
  author?: Author,
): Promise<BoardEdge> {
  const refs = [
    { key: 'from', rel: 'from', target: await room.nativeTarget(from, { current: true }) },
    { key: 'to', rel: 'to', target: await room.nativeTarget(to, { current: true }) },
  ];
  // `from` and `to` are keys of the references above, not ids. An empty type falls back to
  // `related`, just as a missing one does.
  const body = { from: 'from', to: 'to', kind: type || anyKind, meaning };
  const relation = newRecord('relation', { refs, body });
  await room.saveRecord(relation, { author });
  return readEdge(room, relation.id);
}

export async function updateRelation(
  room: Room,
  id: string,
  { label, type, author }: { label?: string; type?: string; author?: Author },
): Promise<BoardEdge> {
  const previous = room.context.records.get(id);
  if (!isType(previous, 'relation')) throw failure('E_INPUT', '关系不存在。');
  // Undefined keeps the old value, but an empty text counts as given: it clears the meaning, and
  // sets the kind back to `related`.
  const body = {
    ...previous.body,
    ...(label !== undefined && { meaning: label }),
    ...(type !== undefined && { kind: type || anyKind }),
  };
  // The spread keeps the id and the references, so this becomes a further version of the same
  // relation.
  await room.saveRecord({ ...previous, body }, { author, previous });
  return readEdge(room, id);
}

async function readEdge(room: Pick<ResearchRoom, 'read'>, id: string): Promise<BoardEdge> {
  // Retired edges are included because the caller expects its relation to be found, and the cast
  // below relies on that.
  const edges = await room.read((view) => view.edges({ includeRetired: true }));
  return edges.find((edge) => edge.id === id) as BoardEdge;
}
