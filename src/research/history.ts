import { createSerialQueue } from '#base/serial-queue';
import { versionHandle } from '#view/version-handle';
import { isRecordFormat, standardTypes } from '#yarex4/format';
import type { YarexRepository } from '#yarex4/repository';
import { hashOf } from '#yarex4/revision-hash';
import type { Revision, YarexRecord } from '#yarex4/types';
import { CommitLog } from './history/commit-log.ts';
import { blobsOf, readRecords } from './history/read-records.ts';
import type { WalkedCommit } from './history/walk-commits.ts';

export interface HistoryVersion {
  /** The version handle. */
  readonly id: string;
  readonly revision: Revision;
  readonly raw: YarexRecord;
}

export interface HistoryEntry {
  /** Oldest first. */
  readonly list: readonly HistoryVersion[];
  /** The newest commit that changed the record, also if it removed it. */
  readonly changedRevision: Revision;
}

/** The record types that a research shows; others belong to whoever brought them. */
export const indexedTypes: ReadonlySet<string> = new Set([...standardTypes, 'sylvent.summary']);

type Core = Pick<YarexRepository, 'git' | 'documents' | 'learnHistoricalIds'>;

/** Every version of every record up to a commit: read once, then followed commit by commit. */
export class YarexHistory {
  readonly #core: Core;
  readonly #commitTimes: Map<Revision, string>;
  readonly #enqueue = createSerialQueue();
  #log: CommitLog;
  #revision: Revision | null = null;
  #entries: ReadonlyMap<string, HistoryEntry> = new Map();

  /** Adds to `commitTimes` when each commit was made. */
  constructor(core: Core, { commitTimes }: { commitTimes: Map<Revision, string> }) {
    this.#core = core;
    this.#commitTimes = commitTimes;
    this.#log = new CommitLog(core.git);
  }

  /** By record id; the entry of a record that did not change is the same as before. */
  read(revision: Revision): Promise<ReadonlyMap<string, HistoryEntry>> {
    return this.#enqueue(async () => {
      if (revision === this.#revision) return this.#entries;
      try {
        this.#entries = await this.#follow(revision);
        this.#revision = revision;
        return this.#entries;
      } catch (error) {
        this.#log = new CommitLog(this.#core.git); // it has gone on to commits that were not read
        throw error;
      }
    });
  }

  /** Whether a commit is the one read last, or leads to it. */
  has(hash: string): boolean {
    return this.#log.has(hash);
  }

  /** The commits that lead to one of them, the newest first. */
  commitsTo(hash: string): WalkedCommit[] {
    return this.#log.commitsTo(hash);
  }

  /** Whether a revision is another or leads to it; undefined where only git can tell. */
  isAtOrBefore(candidate: Revision, target: Revision): boolean | undefined {
    if (candidate === target) return true;
    const [a, b] = [candidate, target].map((revision) => this.#log.placeOf(hashOf(revision)));
    return a === undefined || b === undefined ? undefined : a < b;
  }

  async #follow(revision: Revision): Promise<ReadonlyMap<string, HistoryEntry>> {
    const { added, anew } = await this.#log.follow(await this.#core.git.commitHash(revision));
    const changed = new Set(added.flatMap(({ changes }) => Object.keys(changes)));
    if (anew) this.#core.learnHistoricalIds({ revision, ids: changed });
    for (const { hash, time } of added) {
      this.#commitTimes.set(replaceHash(revision, hash), time);
    }
    const versions = new Map(Array.from(changed, (id) => [id, this.#log.versionsOf(id)]));
    const records = await readRecords(this.#core, blobsOf([...versions.values()].flat()));
    const entries = new Map(anew ? [] : this.#entries);
    for (const [id, changes] of versions) {
      const list: HistoryVersion[] = [];
      for (const { after, commit } of changes) {
        const raw = after && records.get(after);
        if (!raw || !isRecordFormat(raw.format)) continue;
        const made = replaceHash(revision, commit.hash);
        list.push({ id: versionHandle(id, made), revision: made, raw });
      }
      const newest = changes.at(-1)?.commit.hash ?? '';
      const entry = { list, changedRevision: replaceHash(revision, newest) };
      if (indexedTypes.has(list.at(-1)?.raw.type ?? '')) {
        entries.set(id, keepSame(this.#entries.get(id), entry));
      } else {
        entries.delete(id);
      }
    }
    return entries;
  }
}

/** The revision of another commit of the same repository. */
function replaceHash(revision: Revision, hash: string): Revision {
  return revision.slice(0, revision.lastIndexOf(':') + 1) + hash;
}

/** The old entry where the new one says the same, for readers compare the objects. */
function keepSame(old: HistoryEntry | undefined, entry: HistoryEntry): HistoryEntry {
  const same =
    old?.changedRevision === entry.changedRevision &&
    old.list.length === entry.list.length &&
    old.list.every(({ id }, index) => id === entry.list[index]?.id);
  return same ? old : entry;
}
