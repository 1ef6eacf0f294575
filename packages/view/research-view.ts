/*
 * Answers questions about a research by handing each one to a function of its own, together with a
 * shared room. The room pairs the source of the records with a `keep` that stores results under a
 * key and computes them again after a change. Those functions also call one another through the
 * same room, so a result kept for one question serves the others. The class itself holds no other
 * state.
 */
import type { Derived } from '#base/derived';
import type {
  AssessmentView,
  BoardEdge,
  BoardNode,
  ChangedBasisAt,
  ObservationNode,
  ObservationView,
  QuoteState,
  ReadingCopyView,
  RefView,
} from './board.ts';
import type { CiteLocator } from './projected-record.ts';
import type { ResearchSource } from './research-source.ts';
import { assessmentsCiting, assessmentView } from './research-view/assessments.ts';
import { type BoardLists, listCards } from './research-view/cards.ts';
import { changedBasis, changedBasisAt } from './research-view/changed-basis.ts';
import { type EdgeOptions, listEdges } from './research-view/edges.ts';
import { keepInTurns } from './research-view/keep.ts';
import { viewNode } from './research-view/node.ts';
import { observation, observationView } from './research-view/observations.ts';
import { quoteState } from './research-view/quote-state.ts';
import { readingCopy } from './research-view/reading-copy.ts';
import { findTarget, type RecordCite, refView, type Target } from './research-view/references.ts';
import { type SummaryView, summaryView } from './research-view/summary.ts';
import { inUse } from './research-view/usage.ts';
import type { ViewRoom } from './research-view/view-room.ts';

export type { BoardLists };

/**
 * What pages and agents see of a research, computed from its records. Every method answers at once
 * and is called within `whenFetched`; what did not change is the same object as before.
 */
export class ResearchView {
  readonly #room: ViewRoom;

  /**
   * `derived` has to be the one in which the source notes its reads; with another, kept results
   * would not learn of changes.
   */
  constructor(source: ResearchSource, derived: Derived) {
    this.#room = { source, keep: keepInTurns(derived) };
  }

  /** All that the board lists. */
  cards(): BoardLists {
    // The whole board is kept under one key, so two calls with no change between them return the
    // same object.
    return this.#room.keep('cards', () => listCards(this.#room));
  }

  edges(options?: EdgeOptions): readonly BoardEdge[] {
    return listEdges(this.#room, options);
  }

  summaryView(): SummaryView | null {
    return summaryView(this.#room);
  }

  /** A card or a material; null for anything else. */
  node(id: string): BoardNode | null {
    return viewNode(this.#room, id);
  }

  refView(cite: RecordCite): RefView {
    return refView(this.#room, cite);
  }

  observation(id: string): ObservationView {
    return observation(this.#room, id);
  }

  observationView(id: string): ObservationNode {
    return observationView(this.#room, id);
  }

  assessmentView(id: string): AssessmentView {
    return assessmentView(this.#room, id);
  }

  /**
   * `cardId` is an empty string when the outline of an assessment names no subject.
   */
  assessmentsCiting(observation: string) {
    return assessmentsCiting(this.#room, observation);
  }

  inUse(id: string): boolean {
    return inUse(this.#room, id);
  }

  target(id: string): Target | null {
    return findTarget(this.#room, id);
  }

  changedBasis(id: string) {
    return changedBasis(this.#room, id);
  }

  /**
   * `at` is a moment, or the set of versions known then. A set with only the cited version yields
   * nothing; adding a newer version with other content yields a change.
   */
  changedBasisAt(id: string, at: string | ReadonlySet<string>): readonly ChangedBasisAt[] {
    return changedBasisAt(this.#room, id, { at });
  }

  /**
   * Of the locator only `path` is used; lines and other members have no effect.
   */
  quoteState(id: string, quote: string, { path }: CiteLocator = {}): QuoteState {
    return quoteState(this.#room, id, { quote, path });
  }

  readingCopy(id: string): ReadingCopyView | null {
    return readingCopy(this.#room, id)?.view ?? null;
  }
}
