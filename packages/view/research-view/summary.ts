/*
 * Picks one summary out of all in the research and shows it with its metadata and references.
 * Candidates are compared by the time of their latest version, so an old summary that was edited
 * last wins over a younger one. The result is kept as a whole, under a key without an id, as there
 * is one per research.
 */
import { byteOrder } from '#base/byte-order';
import { filled } from '#base/filled';
import type { SummaryMeta } from '#view/board';
import { refViews } from './references.ts';
import { findOf, readPast, type ViewRoom } from './view-room.ts';

export interface SummaryView {
  readonly content: string;
  readonly meta: SummaryMeta;
}

/** The summary of the research that was written last, with what its file says now. */
export function summaryView(room: ViewRoom): SummaryView | null {
  return room.keep('summary', () => {
    // Records that were never committed have no past and drop out here, so sorting can rely on
    // `latest`.
    const summaries = room.source.graph.entities('sylvent.summary').flatMap((entity) => {
      const past = readPast(room, entity);
      return past ? { id: entity.id, version: entity.versions.length, ...past } : [];
    });
    // At equal times the greater id wins, which keeps the choice independent of the order in which
    // the graph lists them.
    const newest = summaries
      .sort((a, b) => byteOrder(a.latest.time, b.latest.time) || byteOrder(a.id, b.id))
      .at(-1);
    if (!newest) return null;
    const { id, version, first, latest, record } = newest;
    // Read by the record's id, not by the handle of its latest version; author, time and
    // references below come from the committed versions.
    const written = findOf(room, id, 'sylvent.summary')?.body;
    const { content = '', title, subtitle, chips } = written ?? {};
    return {
      content,
      meta: {
        id,
        record,
        version,
        author: first.author.kind,
        authorName: first.author.name,
        updatedAt: latest.time,
        ...filled({ title, subtitle, chips, refs: refViews(room, latest.cites) }),
      },
    };
  });
}
