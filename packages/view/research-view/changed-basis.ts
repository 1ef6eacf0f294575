import type { ChangedBasisAt } from '#view/board';
import { contentOf } from '#view/content';
import type { ProjectedRecord } from '#view/projected-record';
import { sameClaim } from '#yarex4/same-claim';
import { titleOf } from './description.ts';
import { findRecord, type ViewRoom } from './view-room.ts';

/** What a version rests on that says something else by now, or is gone. */
export function changedBasis(
  room: ViewRoom,
  id: string,
): readonly { cited: string; current: readonly string[] }[] {
  const { graph } = room.source;
  return graph.stale(id).filter(({ cited, current: [current] }) => {
    if (!current) return graph.entity(cited) !== null;
    const before = findRecord(room, cited);
    return before !== null && !saysSame(before, room.source.record(current));
  });
}

/** Whether two versions of a record say the same. */
export function saysSame(a: ProjectedRecord, b: ProjectedRecord): boolean {
  return a.type === 'card' && a.native && b.native
    ? sameClaim(a.native, b.native)
    : contentOf(a.body) === contentOf(b.body);
}

/**
 * What a version rests on that had a newer version with other content already: at a time, or when
 * there were just these versions.
 */
export function changedBasisAt(
  { source }: ViewRoom,
  id: string,
  { at }: { at: string | ReadonlySet<string> },
): readonly ChangedBasisAt[] {
  const wasThere = (version: string) =>
    typeof at === 'string' ? source.record(version).time <= at : at.has(version);
  const contentOfVersion = (version: string) => contentOf(source.record(version).body);
  return (source.graph.outline(id)?.bases ?? []).flatMap((cited) => {
    const { id = '', versions = [] } = source.graph.entity(cited) ?? {};
    const version = versions.indexOf(cited) + 1;
    const latest = versions.findLast(wasThere);
    if (version === 0 || !latest || contentOfVersion(latest) === contentOfVersion(cited)) return [];
    const title = titleOf(source.record(latest));
    return { id, title, version, latest: versions.indexOf(latest) + 1 };
  });
}
