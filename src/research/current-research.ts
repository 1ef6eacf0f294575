/*
 * Wires up the parts that follow a research and answers questions about it through one view.
 * `ResearchState` takes snapshots of git and the working tree, `ResearchReader` looks things up in
 * the latest one, and `ResearchView` computes from that reader. The parts share one `Derived`,
 * through which changed keys reach what was computed from them, and one map of commit times.
 * Nothing here refreshes by itself: `state` must have finished a refresh before its snapshot is
 * read, because the getter throws until then.
 */
import { Derived } from '#base/derived';
import { whenFetched } from '#base/fetched';
import type { ChangedBasisAt } from '#view/board';
import type { Author, ProjectedRecord } from '#view/projected-record';
import { ResearchView } from '#view/research-view';
import { splitHandle } from '#view/version-handle';
import type { YarexRepository } from '#yarex4/repository';
import type { Context, Revision } from '#yarex4/types';
import { OutsideVersions } from './current-research/outside-versions.ts';
import { Projector } from './current-research/projector.ts';
import { ResearchReader } from './current-research/reader.ts';
import { Revisions } from './current-research/revisions.ts';
import { ResearchState } from './current-research/state.ts';
import { FileFacts } from './files/file-facts.ts';
import { YarexObjects } from './files/file-index.ts';
import { YarexHistory } from './history.ts';

interface Sources {
  readonly core: YarexRepository;
  /** Whoever works at this computer. */
  readonly user: string;
  readonly human: () => Author;
  /**
   * Called just before a new snapshot replaces the last; a reading during which HEAD moved is not
   * passed on.
   */
  readonly onRead: (context: Context) => void;
}

/** Joins what it takes to see a research: its records, their history and files, and the views. */
export class CurrentResearch {
  readonly objects: YarexObjects;
  readonly history: YarexHistory;
  readonly state: ResearchState;
  readonly revisions: Revisions;
  readonly #reader: ResearchReader;
  readonly #view: ResearchView;

  constructor({ core, user, human, onRead }: Sources) {
    const derived = new Derived();
    // `files` is declared one line below, so the callback may run only after the constructor got
    // there; the two objects need each other.
    const objects = new YarexObjects(core, { onChange: (hash) => files.forget(hash) });
    const files = new FileFacts({ objects, derived });
    // Shared on purpose: `Revisions` adds times to this map, and `Projector` looks them up without
    // waiting, showing an empty time for a commit that is not in it.
    const commitTimes = new Map<Revision, string>();
    const history = new YarexHistory(core, { commitTimes });
    const revisions = new Revisions({ git: core.git, history, commitTimes });
    const projector = new Projector({ user, human, commitTimes, objects });
    const state = new ResearchState({ core, history, derived, projector, onRead });
    const outside = new OutsideVersions({ core, state, revisions, projector, derived });
    this.#reader = new ResearchReader({ state, outside, files, derived });
    this.#view = new ResearchView(this.#reader, derived);
    this.objects = objects;
    this.history = history;
    this.state = state;
    this.revisions = revisions;
  }

  /** Waits for what still has to be read from disk. */
  read<Result>(compute: (view: ResearchView) => Result): Promise<Result> {
    return whenFetched(() => compute(this.#view));
  }

  record(id: string): Promise<ProjectedRecord> {
    return whenFetched(() => this.#reader.record(id));
  }

  /**
   * What a version rests on that had a newer version with other content when an execution began:
   * its commit tells, and where nobody knows that, the time.
   */
  async changedBasisAt(
    id: string,
    { time, execution = '' }: { time: string; execution?: string },
  ): Promise<readonly ChangedBasisAt[]> {
    const { graph } = this.state.snapshot;
    const [first = ''] = graph.entity(execution)?.versions ?? [];
    // An execution given as a version handle names its commit itself; for a plain id the first
    // version in the graph tells where it began.
    const start = splitHandle(execution).revision ?? splitHandle(first).revision;
    if (!start) return this.read((view) => view.changedBasisAt(id, time));
    const bases = graph.outline(id)?.bases ?? [];
    // Takes the versions of each basis, whichever the record cites, and keeps those that the start
    // follows from. With versions from commits A, B and C in a row and a start at B, those from A
    // and B are passed to the view.
    const versions = bases.flatMap((basis) => graph.entity(basis)?.versions ?? []);
    const known = await this.revisions.filterVersions(versions, start);
    return this.read((view) => view.changedBasisAt(id, known));
  }
}
