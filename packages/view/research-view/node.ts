/*
 * Turns the id of a card or a material into the node that the board shows. The fields that both
 * kinds share are worked out first from the record's history, then those of the kind are laid over
 * them. The result is kept under the id, null included, so callers can ask repeatedly.
 */
import { filled } from '#base/filled';
import type { BoardNode, NodeBase } from '#view/board';
import { isProjected } from '#view/projected-record';
import type { Entity } from '#view/research-graph';
import { viewCard } from './card-node.ts';
import { changedBasis } from './changed-basis.ts';
import { viewMaterial } from './material-node.ts';
import { citedBy } from './usage.ts';
import { type Past, readPast, type ViewRoom } from './view-room.ts';

/** A card or a material as the board shows it; null for anything else. */
export function viewNode(room: ViewRoom, id: string): BoardNode | null {
  return room.keep(`node:${id}`, () => {
    const entity = room.source.graph.entity(id);
    const past = entity && readPast(room, entity);
    if (!past) return null;
    const { latest } = past;
    // Spread before the fields of the kind, so a field that both define takes the value of the
    // kind.
    const shared = viewShared(room, entity, past);
    if (isProjected(latest, 'card')) return { ...shared, ...viewCard(room, entity, latest) };
    if (isProjected(latest, 'material'))
      return { ...shared, ...viewMaterial(room, entity, latest) };
    return null;
  });
}

function viewShared(
  room: ViewRoom,
  entity: Entity,
  { first, latest, record }: Past,
): Omit<NodeBase, 'title' | 'content'> {
  // Authorship and creation come from the first version, the update fields from the latest.
  // `parallel` holds the number of current versions only if there are several: two give 2, while
  // one gives false and the field is left out.
  const { id, versions, current, removed } = entity;
  return {
    id,
    record,
    author: first.author.kind,
    authorName: first.author.name,
    version: versions.length,
    createdAt: first.time,
    updatedAt: latest.time,
    updatedBy: latest.author.kind,
    ...room.source.placement(id),
    ...filled({
      parallel: current.length > 1 && current.length,
      stale: changedBasis(room, record).length > 0,
      citedBy: citedBy(room, entity),
      deletedAt: removed && room.source.record(id).time,
    }),
    protocol: 4,
  };
}
