import type { Point, QuoteState } from './board.ts';
import type { ProjectedRecord } from './projected-record.ts';
import type { YarexGraph } from './research-graph.ts';

/**
 * What the view is computed from. All of it answers at once: what still lies on disk is fetched by
 * `whenFetched`, within which every view is computed. Each reader notes what it read in the
 * `Derived` that it shares with the view, so that only what changed is computed again.
 */
export interface ResearchSource {
  readonly graph: YarexGraph;
  /** The record of a version handle, or for a bare id as it lies in the working tree; throws when there is none. */
  record(id: string): ProjectedRecord;
  placement(id: string): Point | undefined;
  /** Whether a verified copy of the file with this SHA-256 is on this machine. */
  isLocal(hash: string): boolean;
  /** The text of a local file of at most 1 MiB; null when it is larger, no text, or blank. */
  text(hash: string): string | null;
  /** Whether a file holds a passage; `unchecked` when it is not here, too large or no text. */
  checkQuote(hash: string, quote: string): QuoteState;
}
