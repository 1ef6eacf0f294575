import { filled } from '#base/filled';
import type { RefView } from '#view/board';
import { measureOf } from '#view/content';
import { isProjected, type ProjectedRecord } from '#view/projected-record';
import type { Material } from './material-files.ts';
import { isPaper } from './reading-copy.ts';
import type { ViewRoom } from './view-room.ts';

/** What a record is called; of some only the beginning tells what they are about. */
export function titleOf({ body }: ProjectedRecord): string {
  const { title, name, summary, reasoning } = body;
  return String(title || name || summary || reasoning || '');
}

/** What references tell of a version beside its title. */
export function describeVersion(room: ViewRoom, version: string): Partial<RefView> {
  const record = room.source.record(version);
  if (isProjected(record, 'assessment')) return { conclusion: record.body.conclusion };
  if (isProjected(record, 'observation')) {
    return filled({ measure: measureOf(record.body.measurements) });
  }
  if (!isProjected(record, 'material')) return {};
  // Kept one by one: a card may cite more texts than are held in memory at a time.
  return room.keep(`described:${version}`, () => describeMaterial(room, version, record));
}

function describeMaterial(
  room: ViewRoom,
  version: string,
  { body, author }: Material,
): Partial<RefView> {
  const { object, directory } = body;
  const isSaid = room.source.graph.outline(version)?.said;
  return {
    ...(isSaid && {
      said: true,
      speaker: author.name,
      quote: (object && room.source.text(object)) || '',
    }),
    ...filled({ pdf: isPaper(room, version), unfetched: !object && !directory }),
  };
}
