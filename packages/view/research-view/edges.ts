/*
 * Turns the relations of the graph into edges of the board. listEdges leaves out removed and
 * retired ones unless asked for them, and viewEdge keeps each edge in the room under the id of its
 * relation.
 */
import { filled } from '#base/filled';
import type { BoardEdge } from '#view/board';
import { isProjected } from '#view/projected-record';
import { readPast, type ViewRoom } from './view-room.ts';

export interface EdgeOptions {
  readonly includeRemoved?: boolean;
  readonly includeRetired?: boolean;
}

export function listEdges(
  room: ViewRoom,
  { includeRemoved = false, includeRetired = false }: EdgeOptions = {},
): readonly BoardEdge[] {
  const relations = room.source.graph.entities('relation', { includeRemoved });
  const edges = relations.flatMap(({ id }) => viewEdge(room, id) ?? []);
  return includeRetired ? edges : edges.filter(({ retired }) => !retired);
}

function viewEdge(room: ViewRoom, id: string): BoardEdge | null {
  return room.keep(`edge:${id}`, () => {
    const entity = room.source.graph.entity(id);
    const past = entity && readPast(room, entity);
    if (!past || !isProjected(past.latest, 'relation')) return null;
    // Ends, label and type follow the latest version, but the author is that of the first: a
    // relation that an agent recorded stays marked as recorded after a person edits it.
    const { from, to, meaning, type } = past.latest.body;
    const author = past.first.author.kind;
    return {
      id,
      from,
      to,
      label: meaning,
      ...filled({ retired: type === 'qualifies', type }),
      version: entity.versions.length,
      author,
      recorded: author === 'agent',
      ...filled({ deletedAt: entity.removed && room.source.record(id).time }),
    };
  });
}
