import { runLimited } from '#base/run-limited';
import type { ResearchRoom } from '#research/research-room';
import type { RecordTarget, Reference, YarexRecord } from '#yarex4/types';

/** The id of the record that a reference names as it stands, in whatever version. */
export function currentId({ target }: Reference): string {
  return target.kind === 'record' && !target.revision ? target.id : '';
}

/**
 * The records with their references to removed objects fixed to the last version of each: a plan can
 * still be read, and a card keeps its place below a parent that may come back.
 */
export async function fixReferences(
  room: Pick<ResearchRoom, 'graph' | 'nativeTarget'>,
  records: readonly YarexRecord[],
  { isRemoved }: { isRemoved: (id: string) => boolean },
): Promise<YarexRecord[]> {
  const targets = new Map<string, RecordTarget>();
  const fixTarget = async (id: string) => {
    const last = room.graph.entity(id)?.versions.at(-1);
    if (last) targets.set(id, await room.nativeTarget(last));
  };
  const cited = new Set(records.flatMap(({ refs }) => refs.map(currentId)));
  await runLimited([...cited].filter(isRemoved), fixTarget, { limit: 16 });
  const fix = (reference: Reference) => {
    const target = targets.get(currentId(reference));
    return target ? { ...reference, target } : reference;
  };
  return records.map((record) => ({ ...record, refs: record.refs.map(fix) }));
}
