import { LruMap } from '#base/lru-map';
import { remember } from '#base/remember';
import type { Git } from '#yarex4/git';
import type { Context, FixedRecord, Revision } from '#yarex4/types';
import { DocumentCache } from './document-cache.ts';
import { FixedRecords, pickRecord } from './fixed-records.ts';
import { type CommitSource, loadCommit } from './load-commit.ts';
import { TurnShelf } from './turn-shelf.ts';
import { WorkTreeReader } from './work-tree-reader.ts';

/** Reads the research of commits and of the working tree; what they have in common is shared. */
export class Contexts {
  readonly #source: CommitSource;
  readonly #workTree: WorkTreeReader;
  readonly #fixedRecords: FixedRecords;
  readonly #snapshots = new LruMap<string, Promise<Context>>(16);

  constructor(git: Git) {
    const documents = new DocumentCache();
    this.#source = { git, documents, shelf: new TurnShelf(git.directory, documents) };
    this.#workTree = new WorkTreeReader(this.#source, (revision) => this.read(revision));
    this.#fixedRecords = new FixedRecords(this.#source);
  }

  get documents(): DocumentCache {
    return this.#source.documents;
  }

  /** Without a revision the working tree, which may change any time. */
  read(revision: Revision | null): Promise<Context> {
    if (!revision) return this.load(null);
    return remember(this.#snapshots, revision, () => this.load(revision));
  }

  load(revision: Revision | null): Promise<Context> {
    return revision ? loadCommit(this.#source, { revision }) : this.#workTree.load();
  }

  /** Remembers what a commit holds that was just made. */
  keep(revision: Revision, context: Context): void {
    this.#snapshots.set(revision, Promise.resolve({ ...context, revision }));
  }

  async readFixed(revision: Revision, id: string): Promise<FixedRecord> {
    const snapshot = this.#snapshots.get(revision);
    return snapshot ? pickRecord(await snapshot, id) : this.#fixedRecords.read({ revision, id });
  }

  /** Reads in a few large steps what a check of this research will ask for one by one. */
  readCited(context: Context): Promise<void> {
    return this.#fixedRecords.readCited(context);
  }
}
