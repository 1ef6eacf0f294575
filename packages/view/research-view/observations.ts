/*
 * Shows an observation in two forms: the bare one for a given id, and the node, which adds
 * references and the record's own id. The node builds on the bare form and overrides its `id`,
 * which there is the handle of the version that was read.
 */
import type { ObservationNode, ObservationView } from '#view/board';
import { refViews } from './references.ts';
import { readOf, type ViewRoom, versionOf } from './view-room.ts';

export function observation(room: ViewRoom, id: string): ObservationView {
  const { body, cites, time, author } = readOf(room, id, 'observation');
  // The first source citation that has a locator is taken; those without one are passed over.
  const sourceLocator = cites.find(({ as, locator }) => as === 'source' && locator)?.locator;
  return {
    id,
    ...body,
    ...(sourceLocator && { sourceLocator }),
    recordedAt: time,
    author: author.kind,
    removed: room.source.graph.entity(id)?.removed ?? false,
  };
}

/** An observation as the board and agents see it. */
export function observationView(room: ViewRoom, id: string): ObservationNode {
  // The id of a record becomes its newest version before anything is kept, so the record and that
  // version share one entry, and a new version gets its own.
  const record = versionOf(room, id);
  return room.keep(`observation:${record}`, () => ({
    ...observation(room, record),
    id: room.source.graph.rootOf(record),
    record,
    kind: 'observation',
    refs: refViews(room, room.source.record(record).cites),
  }));
}
