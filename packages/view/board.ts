/*
 * Describes the data of a board: nodes, the edges between them, a summary, and the references,
 * observations and assessments that belong to them. It has types only and leaves nothing at run
 * time. Nodes share `NodeBase` and are told apart by `kind`, while edges name their ends by
 * string. Optional flags are typed `true`, so they are either present or absent, never `false`.
 * Types taken from `#yarex4/types` are extended or indexed here instead of repeated, so a change
 * there reaches the board too.
 */
import type {
  AssessmentBody,
  CardRole,
  CardStatus,
  JsonObject,
  MaterialBody,
  ObservationBody,
} from '#yarex4/types';
import type { CiteLocator, NextStep } from './projected-record.ts';

/** What pages and agents see of a research. Shared between readers, and never changed. */
export interface Board {
  readonly protocol: 4;
  readonly project: string;
  /** Changes with whatever the board shows. */
  readonly revision: string;
  /**
   * Holds cards and materials together; observations and supporting materials have lists of their
   * own, so a search for an id in this list alone does not cover them.
   */
  readonly nodes: readonly BoardNode[];
  readonly summary?: string;
  readonly summaryMeta?: SummaryMeta;
  /** Page images of PDFs: for reading and citing only. */
  readonly supportingMaterials?: readonly MaterialNode[];
  readonly observations?: readonly ObservationNode[];
  readonly edges: readonly BoardEdge[];
  readonly retiredEdges?: readonly BoardEdge[];
  /**
   * Despite the name, the type also admits materials, so check `kind` before using members of a
   * card.
   */
  readonly deletedCards: readonly BoardNode[];
  readonly view: Camera;
  readonly viewSaved: boolean;
}

export interface Camera {
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * `kind` tells the two apart: `note` narrows to a card and `material` to a material.
 */
export type BoardNode = CardNode | MaterialNode;

export interface NodeBase {
  readonly id: string;
  /** The version handle of the newest version. */
  readonly record: string;
  readonly author: 'human' | 'agent';
  readonly authorName: string;
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly updatedBy: 'human' | 'agent';
  readonly title: string;
  readonly content: string;
  readonly citedBy?: readonly CitedBy[];
  /**
   * Both coordinates are optional, and separately so: a reader has to cope with a node that has no
   * place.
   */
  readonly x?: number;
  readonly y?: number;
  /** How many current versions there are when more than one. */
  readonly parallel?: number;
  /** Whether something that it rests on has changed since. */
  readonly stale?: true;
  readonly deletedAt?: string;
  readonly protocol: 4;
}

export interface CardNode extends NodeBase {
  readonly kind: 'note';
  readonly importance: number;
  readonly category?: string;
  readonly tags?: readonly string[];
  readonly scope?: string;
  /**
   * `unknown`, here and in `readingIndex`, makes a reader check the shape before using it.
   */
  readonly chart?: unknown;
  readonly readingIndex?: unknown;
  readonly role?: CardRole;
  readonly parent?: string;
  readonly status?: CardStatus;
  readonly inferred?: true;
  readonly ranElsewhere?: true;
  readonly next?: readonly NextStep[];
  readonly experimentId?: string;
  readonly executionId?: string;
  readonly source?: SourceView;
  readonly refs?: readonly RefView[];
  readonly unverified?: true;
  readonly assessments?: readonly AssessmentView[];
  /**
   * Required, unlike the other lists of a card, so it can be read without a check for its absence.
   */
  readonly history: readonly CardVersion[];
  readonly experimentOutcome?: ExperimentOutcome;
}

/**
 * Holds fewer members than the card itself: there is no author, status or reference for an older
 * version.
 */
export interface CardVersion {
  readonly version: number;
  readonly record: string;
  readonly title: string;
  readonly content: string;
  readonly chart?: unknown;
  readonly importance: number;
  readonly updatedAt: string;
}

export interface MaterialNode extends NodeBase {
  readonly kind: 'material';
  readonly filename: string;
  readonly pending?: true;
  readonly material: MaterialView;
}

/**
 * Size and digest are optional here but required in `ReadingCopyView`, so code that handles both
 * cannot rely on them for the material.
 */
export interface MaterialView {
  readonly id: string;
  readonly filename: string;
  readonly byteSize?: number;
  readonly sha256?: string;
  /** Whether a verified copy is on this machine. */
  readonly local: boolean;
  readonly unfetched?: true;
  readonly directory?: true;
  readonly origin?: string;
  /**
   * Indexed from `MaterialBody`, so that it keeps the type of the record.
   */
  readonly bibliography?: MaterialBody['bibliography'];
  readonly abstract?: string;
  readonly mediaType?: string;
  readonly readingCopy?: ReadingCopyView;
  readonly textless?: true;
  readonly pdfPage?: { readonly id: string; readonly page: number };
}

/** Followed by every member of its derivation. */
export interface ReadingCopyView extends Partial<NonNullable<MaterialBody['derivation']>> {
  readonly id: string;
  readonly name: string;
  readonly sha256: string;
  readonly byteSize: number;
  readonly pages?: number;
  readonly structure?: { readonly sha256: string; readonly byteSize: number };
  readonly correction?: JsonObject;
}

export interface BoardEdge {
  readonly id: string;
  readonly from: string;
  readonly to: string;
  readonly label: string;
  /**
   * Can be absent, whereas `recorded` below is a plain boolean and has to be given for every edge.
   */
  readonly retired?: true;
  readonly type?: string;
  readonly version: number;
  readonly author: 'human' | 'agent';
  readonly recorded: boolean;
  readonly deletedAt?: string;
}

/**
 * `Board` has this and the text `summary` as two separate optional members, so the type does not
 * promise that one comes with the other.
 */
export interface SummaryMeta {
  readonly id: string;
  readonly record: string;
  readonly version: number;
  readonly author: 'human' | 'agent';
  readonly authorName: string;
  readonly updatedAt: string;
  readonly title?: string;
  readonly subtitle?: string;
  readonly chips?: readonly JsonObject[];
  readonly refs?: readonly RefView[];
}

/**
 * What `groupOf` returns for the role in `as`: `source`, `basis`, `derived-from` and `evidence`
 * give `basis`, `mention` gives itself, and any other role gives `designation`. A new basis role
 * must be added there, or it counts as a designation.
 */
export type RefGroup = 'basis' | 'mention' | 'designation';

/** One reference as its citing record shows it; a missing one has only its first four members. */
export interface RefView {
  /**
   * Only `record`, `as` and `group` are required. Whoever shows a reference has to do without an
   * `id` or `title`, and the compiler does not tie their absence to `missing`.
   */
  readonly record: string;
  readonly as: string;
  readonly group: RefGroup;
  readonly missing?: true;
  readonly id?: string;
  readonly kind?: string;
  readonly title?: string;
  readonly experimentId?: string;
  readonly runId?: string;
  readonly status?: string;
  readonly said?: true;
  readonly speaker?: string;
  readonly quote?: string;
  readonly pdf?: true;
  readonly unfetched?: true;
  readonly conclusion?: AssessmentBody['conclusion'];
  readonly measure?: Measure;
  readonly state?: 'removed' | 'parallel' | 'updated';
  readonly ungrounded?: true;
  readonly locator?: CiteLocator;
  /**
   * Absent is a fourth case beside the three states, and differs from `unchecked`.
   */
  readonly quoteState?: QuoteState;
}

export type QuoteState = 'verified' | 'missing' | 'unchecked';

/**
 * Made by `measureOf` from the first measurement: `F1` with the value `0.9` gives the head `F1
 * 0.9`. Empty conditions are left out, so `conditions`, where that function sets it, has at least
 * one entry.
 */
export interface Measure {
  readonly head: string;
  readonly conditions?: { readonly [name: string]: string };
}

export interface SourceView {
  readonly id: string;
  readonly name: string;
  readonly pdf: boolean;
  readonly locator?: CiteLocator;
}

/** A card that cites something. */
export interface CitedBy {
  readonly id: string;
  readonly title: string;
  readonly as: string;
  readonly group: RefGroup;
  readonly role?: CardRole;
}

/**
 * Has the members of the observation's body, such as its measurements, at the same level as those
 * added here, so a new name must not clash with one of the body.
 */
export interface ObservationView extends ObservationBody {
  readonly id: string;
  readonly sourceLocator?: CiteLocator;
  readonly recordedAt: string;
  readonly author: 'human' | 'agent';
  readonly removed: boolean;
}

/**
 * Not part of `BoardNode`: it lacks the members of `NodeBase`, such as `title` and `version`, and
 * the board lists it under `observations`.
 */
export interface ObservationNode extends ObservationView {
  readonly record: string;
  readonly kind: 'observation';
  readonly refs: readonly RefView[];
}

/**
 * `evidence` is taken out of the body first so that it can be declared anew with whole
 * observations, which a reader can show without looking them up.
 */
export interface AssessmentView extends Omit<AssessmentBody, 'evidence'> {
  readonly id: string;
  readonly evidence: readonly ObservationView[];
  readonly refs: readonly RefView[];
  readonly recordedAt: string;
  readonly author: 'human' | 'agent';
}

export interface ExperimentOutcome {
  readonly status: string;
  readonly fromSource?: true;
  readonly verdict?: AssessmentBody['conclusion'];
  /**
   * A number for each conclusion by name. Keys are plain strings, so one that is not there reads
   * as undefined, not as 0.
   */
  readonly conclusions?: { readonly [conclusion: string]: number };
  readonly recentFailed?: true;
}

/** A basis that already had a newer version with other content at the time in question. */
export interface ChangedBasisAt {
  /**
   * `version` is the older of the two numbers and `latest` the newer.
   */
  readonly id: string;
  readonly title: string;
  readonly version: number;
  readonly latest: number;
}
