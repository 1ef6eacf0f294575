/*
 * Saves the single summary of a research: the present one is read through the view, checked
 * against the version the writer knew, and saved under the same id. The room's context must be up
 * to date, as the previous record comes from there.
 */
import { randomUUID } from 'node:crypto';
import { failure } from '#base/failure';
import { summaryBody } from '#core/summary-body';
import { normalizeLinks } from '#research/records/links';
import type { ResearchRoom } from '#research/research-room';
import type { SummaryMeta } from '#view/board';
import type { Author } from '#view/projected-record';
import type { JsonObject } from '#yarex4/types';

export interface SummaryInput {
  readonly content: string;
  readonly title?: string;
  readonly subtitle?: string;
  readonly chips?: readonly unknown[];
  /** The version that the writer has read. */
  readonly expectedVersion?: number;
}

export type SavedSummary = SummaryMeta & { readonly content: string };

type Room = Pick<ResearchRoom, 'context' | 'nativeTarget' | 'read' | 'saveRecord'>;

/** Revises the summary that the board shows, or writes the first one. */
export async function saveSummary(
  room: Room,
  input: SummaryInput,
  author?: Author,
): Promise<SavedSummary> {
  const written = summaryBody(input) as object as JsonObject;
  const { id = randomUUID(), version } = (await readSummary(room)) ?? {};
  // With version 3 stored, an expected 2 fails, while 3 or no expectation passes. If there is no
  // summary yet, nothing is compared.
  if (version !== undefined && (input.expectedVersion ?? version) !== version) {
    throw failure('E_CONCURRENT', '研究概述已更新，请重新读取。');
  }
  // Undefined for a first summary, which then starts with no refs; a revision hands its earlier
  // refs to `normalizeLinks`.
  const previous = room.context.records.get(id);
  const linked = await normalizeLinks(room, { body: written, refs: previous?.refs ?? [] });
  const summary = { format: 'yarex.record/4.1', id, type: 'sylvent.summary', ...linked };
  await room.saveRecord(summary, { author, previous });
  // Read again because the meta that is returned comes from the view after the save.
  return (await readSummary(room)) as SavedSummary;
}

async function readSummary(room: Room): Promise<SavedSummary | null> {
  const summary = await room.read((view) => view.summaryView());
  return summary && { ...summary.meta, content: summary.content };
}
