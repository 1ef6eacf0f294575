/*
 * Finds what a restore has to bring back. It keeps the requested ids that are really removed, adds
 * the relations lost in the same commits, reads the last version of each, and finally drops
 * relations that would miss an end.
 */
import type { ResearchRoom } from '#research/research-room';
import type { YarexRecord } from '#yarex4/types';
import { currentId } from './references.ts';

type Room = Pick<ResearchRoom, 'context' | 'graph' | 'native' | 'record'>;

/** Of these objects the removed ones, and the relations that went with them, in their last versions. */
export async function findRestorable(
  room: Room,
  ids: ReadonlySet<string>,
): Promise<readonly YarexRecord[]> {
  const { graph, context } = room;
  // Only the root id of an object is accepted, not the handle of one of its versions.
  const removed = [...ids].filter((id) => graph.entity(id)?.removed && graph.rootOf(id) === id);
  // The set matters when both ends of a relation are restored: it is found once for each end but
  // read only once.
  const wanted = new Set([...removed, ...(await findLostRelations(room, removed))]);
  const records = await Promise.all(
    Array.from(wanted, (id) => room.native(graph.entity(id)?.versions.at(-1) ?? id)),
  );
  // An end may be coming back now or be there already; a relation with one end still removed stays
  // away.
  const isThere = (id: string) => wanted.has(id) || context.records.has(id);
  return records.filter(
    ({ type, refs }) => type !== 'relation' || refs.map(currentId).every(isThere),
  );
}

/** The relations of these objects that the same commit removed. */
async function findLostRelations(room: Room, objects: readonly string[]): Promise<string[]> {
  const { graph } = room;
  const lost: string[] = [];
  for (const object of objects) {
    const { revision } = await room.record(object);
    // Several versions of one relation may cite the object, so they are reduced to their root
    // first.
    const citing = new Set(graph.citedBy(object).map((version) => graph.rootOf(version)));
    for (const id of citing) {
      const entity = graph.entity(id);
      if (entity?.type !== 'relation' || !entity.removed) continue;
      // A relation removed earlier or later than the object has another revision and was removed
      // for its own sake.
      if ((await room.record(id)).revision === revision) lost.push(id);
    }
  }
  return lost;
}
