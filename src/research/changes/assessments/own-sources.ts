import { versionAt } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import { rootOf } from '#view/version-handle';
import type { YarexRecord } from '#yarex4/types';
import { findLeaves } from './leaves.ts';

type Room = Pick<ResearchRoom, 'native'>;

/** Whether observations only repeat what the card's own sources say, and so test nothing. */
export async function echoesOwnSource(
  room: Room,
  { cardId, observationIds }: { cardId: string; observationIds: readonly string[] },
): Promise<boolean> {
  const own = await findOriginals(room, await room.native(rootOf(cardId)));
  const leaves = await findLeaves(room, observationIds, { limit: 64 });
  if (own.length === 0 || !leaves?.size) return false;
  for (const leaf of leaves.values()) {
    const originals = await findOriginals(room, leaf);
    const isEcho = originals.length > 0 && originals.every((original) => own.includes(original));
    if (!isEcho) return false;
  }
  return true;
}

/** The materials that a record cites as its sources; for a reading copy, its original. */
function findOriginals(room: Room, record: YarexRecord): Promise<string[]> {
  const sources = record.refs.filter(({ rel }) => rel === 'source');
  return Promise.all(
    sources.map(async ({ key }) => {
      const version = versionAt(record, key);
      const source = await room.native(version);
      const original = source.refs.find(({ rel }) => rel === 'derived-from');
      return rootOf(original ? versionAt(source, original.key) : version);
    }),
  );
}
