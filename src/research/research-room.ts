import type { Author, ProjectedRecord } from '#view/projected-record';
import type { Entity, YarexGraph } from '#view/research-graph';
import type { ResearchView } from '#view/research-view';
import type { ApplyOptions, RepositoryChanges, YarexRepository } from '#yarex4/repository';
import type { Canvas, Context, RecordTarget, Revision, YarexRecord } from '#yarex4/types';
import type { YarexObjects } from './files/file-index.ts';

/**
 * What the operations on a research work with: its newest projection, and the one way to change it.
 * `YarexResearch` is such a room; an operation names the members that it uses (`Pick`).
 */
export interface ResearchRoom {
  readonly core: YarexRepository;
  /** The files that the research cites, found again by content. */
  readonly objects: YarexObjects;
  /** The working tree as the last refresh read it. */
  readonly context: Context;
  /** The commit that the projection shows. */
  readonly head: Revision | null;
  /** The canvas that the board shows. */
  readonly canvas: Canvas | null;
  readonly graph: YarexGraph;
  /** Computes from the projection, and waits for what has to be read from disk first. */
  read<Result>(compute: (view: ResearchView) => Result): Promise<Result>;
  /** The entity of exactly this id, if it is of one of these types. */
  entity(id: string, types: readonly string[]): Entity | null;
  /** The stored record: of a version handle, or for a bare id as it lies in the working tree. */
  native(id: string): Promise<YarexRecord>;
  record(id: string): Promise<ProjectedRecord>;
  /** What a stored reference points at: the record as it stands, or fixed and pinned. */
  nativeTarget(id: string, options?: { current?: boolean }): Promise<RecordTarget>;
  human(): Author;
  /** Runs one change after the other, each on a fresh projection. Never call it from within one. */
  mutate<Result>(operation: () => Promise<Result>): Promise<Result>;
  refresh(force?: boolean): Promise<void>;
  /** One commit on top of `head`, and a projection that shows it. Only within `mutate`. */
  commit(changes: RepositoryChanges, options: CommitOptions): Promise<Revision>;
  /** One record, new or revised, as one commit with its author. Only within `mutate`. */
  saveRecord(record: YarexRecord, options?: SaveOptions): Promise<SavedRecord>;
}

export interface CommitOptions extends Pick<ApplyOptions, 'restoring'> {
  readonly message: string;
}

export interface SaveOptions {
  /** The person at this computer when absent. */
  readonly author?: Author;
  /** What the record was before, when it is revised. */
  readonly previous?: YarexRecord | null;
}

export interface SavedRecord {
  readonly id: string;
  /** The handle of the new version. */
  readonly record: string;
  readonly revision: Revision;
}
