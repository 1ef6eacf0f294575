import { versionAt } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import { isType, type YarexRecord } from '#yarex4/types';

/**
 * What observations rest on in the end, by version handle: those that are derived from no others.
 * Null when a chain has `limit` steps or more, as one has that leads back into itself.
 */
export async function findLeaves(
  room: Pick<ResearchRoom, 'native'>,
  observations: readonly string[],
  { limit }: { limit: number },
): Promise<ReadonlyMap<string, YarexRecord> | null> {
  const leaves = new Map<string, YarexRecord>();
  let level = new Set(observations);
  for (let steps = 0; level.size > 0; steps++) {
    if (steps === limit) return null;
    const next = new Set<string>();
    for (const id of level) {
      const record = await room.native(id);
      if (isType(record, 'observation') && record.body.basis === 'derived') {
        for (const key of record.body.inputs ?? []) next.add(versionAt(record, key));
      } else {
        leaves.set(id, record);
      }
    }
    level = next;
  }
  return leaves;
}
