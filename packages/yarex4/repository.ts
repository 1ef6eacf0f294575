/*
 * Joins the reading and writing of one project's research behind a single class. Reads go through
 * shared contexts, either of a commit or of the working tree when the revision is null. Changes
 * made by apply and saveConversationData pass through mutate, which puts them in the queue of the
 * instance and then takes the write lock of the folder. A fixed target is looked up in the history
 * of this repository first and then in the map of known ones, whose folders are opened on first
 * use.
 */
import { randomUUID } from 'node:crypto';
import { codeOf, failure } from '#base/failure';
import { createSerialQueue } from '#base/serial-queue';
import { Content } from './content.ts';
import { isRepositoryFormat, turnPath } from './format.ts';
import { freezeDeep } from './freeze.ts';
import type { Git } from './git.ts';
import { gitRoot } from './git-root.ts';
import {
  type Applied,
  type ApplyOptions,
  applyChanges,
  type RepositoryChanges,
} from './repository/apply.ts';
import { type CommittableOptions, findCommittableFiles } from './repository/committable-files.ts';
import { Contexts } from './repository/contexts.ts';
import { type ConversationChanges, saveConversations } from './repository/conversations.ts';
import type { DocumentCache } from './repository/document-cache.ts';
import { assertMetadataAttributes } from './repository/git-attributes.ts';
import { HistoricalIds } from './repository/historical-ids.ts';
import { type InitOptions, initRepository } from './repository/init.ts';
import { manifestPath } from './repository/metadata-paths.ts';
import {
  type FoundRecord,
  fixRecord,
  listRevisions,
  readRecord,
  restoreRecord,
} from './repository/records.ts';
import { recoverWrites } from './repository/recover-writes.ts';
import { type RepositoryReport, reportOn } from './repository/report.ts';
import type { Patch } from './repository/research-draft.ts';
import { withWriteLock } from './repository/write-lock.ts';
import { readWorkFile } from './safe-path.ts';
import { parseJson } from './strict-json.ts';
import type {
  Attribution,
  Context,
  FileTarget,
  FixedRecord,
  FixedRecordTarget,
  Manifest,
  Reference,
  Revision,
  Turn,
  YarexRecord,
} from './types.ts';
import { validateFormat } from './validate.ts';

export type { Applied, ApplyOptions, RepositoryChanges };

/** Other repositories that records cite: an open one, or the folder where it lies. */
export type KnownRepositories = Map<string, string | YarexRepository>;

/** The research of one project folder: everything that is read of it, and its only writer. */
export class YarexRepository {
  readonly directory: string;
  readonly git: Git;
  readonly content: Content;
  /**
   * Kept by reference and written to by forTarget, so instances that are given the same map share
   * the repositories opened through it.
   */
  readonly repositories: KnownRepositories;
  /**
   * Orders the changes of this instance only; other instances and programs are kept out by the
   * write lock.
   */
  readonly #enqueue = createSerialQueue();
  readonly #contexts: Contexts;
  readonly #historicalIds: HistoricalIds;

  constructor(git: Git, { repositories = new Map() }: { repositories?: KnownRepositories } = {}) {
    this.directory = git.directory;
    this.git = git;
    // Receives the instance half built: directory and git are set, but the map, the contexts and
    // the historical ids are not. Its constructor must not use those yet.
    this.content = new Content(this);
    this.repositories = repositories;
    this.#contexts = new Contexts(git);
    this.#historicalIds = new HistoricalIds(git);
  }

  static async init(folder: string, options?: InitOptions): Promise<YarexRepository> {
    return new YarexRepository(await initRepository(folder, options));
  }

  static async open(
    folder: string,
    {
      environment,
      repositories,
    }: { environment?: NodeJS.ProcessEnv; repositories?: KnownRepositories } = {},
  ): Promise<YarexRepository> {
    const { git, directory, existing } = await gitRoot(folder, { environment });
    if (!existing) throw failure('E_GIT', '这里没有可读取的 Git 仓库。');
    // Comes before the manifest is read, since that is taken from the working tree, which recovery
    // may concern.
    await recoverWrites(git);
    const manifest = parseJson(await readWorkFile(directory, manifestPath)) as Manifest | null;
    // Asked before the full validation, so that another format is reported as U_FORMAT and not as
    // a malformed manifest. The fallback lets a manifest that is null or has no format get here
    // without a TypeError.
    if (!isRepositoryFormat(manifest?.format ?? '')) {
      throw failure('U_FORMAT', '不是受支持的 YAREX 4/4.1 仓库，未改写内容。');
    }
    validateFormat(manifest);
    return new YarexRepository(git, { repositories });
  }

  /** Runs a change alone: after every earlier one, and with other writers locked out. */
  mutate<T>(operation: () => Promise<T>): Promise<T> {
    // The queue is outside and the lock inside, so changes of one instance wait for each other
    // instead of colliding on the lock. An operation must not await another change of the same
    // instance: that one would come only after the operation itself has ended.
    return this.#enqueue(() => withWriteLock(this.directory, operation));
  }

  attributes(names: readonly string[]): Promise<void> {
    return assertMetadataAttributes(this.git, names);
  }

  /** What was parsed of git's objects, shared by all that read them. */
  get documents(): DocumentCache {
    return this.#contexts.documents;
  }

  /** The research of a commit, or as it lies in the working tree. */
  context(revision: Revision | null = null): Promise<Context> {
    return this.#contexts.read(revision);
  }

  /** A turn of the working tree with its transcript, which contexts lack. */
  async readTurn({ conversation, id }: { conversation: string; id: string }): Promise<Turn> {
    const bytes = await readWorkFile(this.directory, turnPath(conversation, id));
    // Frozen at every depth before it is handed out, so a caller that wants to change a turn needs
    // a copy.
    return validateFormat(freezeDeep(parseJson(bytes) as Turn));
  }

  load(revision: Revision | null): Promise<Context> {
    return this.#contexts.load(revision);
  }

  fixedRecord(revision: Revision, id: string): Promise<FixedRecord> {
    return this.#contexts.readFixed(revision, id);
  }

  /**
   * Counts ids whose records were removed since, which is why a new record cannot take one of
   * them.
   */
  async hasHistoricalId(id: string, revision: Revision | null): Promise<boolean> {
    return (await this.#historicalIds.at(revision)).has(id);
  }

  /** Saves the next new record from reading again the past of a commit that the caller has read. */
  learnHistoricalIds(past: { revision: Revision; ids: Iterable<string> }): void {
    this.#historicalIds.learn(past);
  }

  /** The repository that has the history of a fixed target. */
  async forTarget({ repository, revision }: FixedRecordTarget): Promise<YarexRepository> {
    // Asked first whatever repository the target names, so a commit kept here needs no entry in
    // the map.
    if (await holdsCommit(this.git, revision)) return this;
    const other = this.repositories.get(repository);
    if (!other) throw failure('U_HISTORY', '尚未取得或接收固定引用所属的仓库历史。');
    if (typeof other !== 'string') return other;
    const { environment } = this.git;
    const opened = await YarexRepository.open(other, { environment });
    // Replaces the folder only once it has opened. If opening fails, the folder stays in the map
    // and the next call tries again.
    this.repositories.set(repository, opened);
    return opened;
  }

  async check({
    revision = null,
    deep = true,
  }: {
    revision?: Revision | null;
    deep?: boolean;
  } = {}): Promise<RepositoryReport> {
    const context = await this.context(revision);
    // Must end before the report is made, which is given the same context.
    await this.#contexts.readCited(context);
    return reportOn(this, context, { deep });
  }

  read(id: string, { revision }: { revision?: Revision | null } = {}): Promise<FoundRecord> {
    return readRecord(this, { id, revision });
  }

  /** A target that names the record as one commit holds it, by default the newest. */
  fixed(id: string, revision?: Revision): Promise<FixedRecordTarget> {
    return fixRecord(this, { id, revision });
  }

  /** The commits that touched the record, newest first. */
  history(id: string): Promise<Revision[]> {
    return listRevisions(this.git, id);
  }

  async create(
    type: string,
    body: object,
    { refs = [], attribution, id = randomUUID(), ...options }: CreateOptions = {},
  ) {
    // Attribution is left out altogether when none is given, rather than being stored as an
    // undefined member.
    const record = { id, type, refs, body, ...(attribution && { attribution }) };
    const applied = await this.apply({ records: [record] }, options);
    // Read back at the revision that apply returned, so the caller gets the record as it was saved
    // and not the draft passed in.
    const { records } = await this.context(applied.revision);
    return { ...applied, record: records.get(id) as YarexRecord };
  }

  async update(id: string, patch: Patch, options: ApplyOptions): Promise<Applied> {
    // Refused before the change is queued: without the revision that the caller had read, an edit
    // made in between could be overwritten unnoticed.
    if (!options.expectedRevision) {
      throw failure('E_CONCURRENT', '修改已有对象需要读取时的 expectedRevision。');
    }
    // The id comes last, so a patch that carries an id of its own cannot turn the update to
    // another record.
    return this.apply({ records: [{ ...patch, id }] }, options);
  }

  remove(ids: readonly string[], options: ApplyOptions): Promise<Applied> {
    return this.apply({ remove: ids }, options);
  }

  restore(id: string, revision: Revision, options?: ApplyOptions): Promise<Applied> {
    return restoreRecord(this, { ...options, id, revision });
  }

  async collectCommittableFile(
    target: FileTarget,
    options?: CommittableOptions,
  ): Promise<string | null> {
    // One target goes in, so at most the first name matters; an empty list becomes null.
    const [name = null] = await findCommittableFiles(this, [target], options);
    return name;
  }

  saveConversationData(changes: ConversationChanges, options?: { message?: string }) {
    return this.mutate(() => saveConversations(this.#room, changes, options));
  }

  /** Makes one commit of a change set, or leaves everything as it was. */
  apply(changes: RepositoryChanges, options?: ApplyOptions): Promise<Applied> {
    return this.mutate(() => applyChanges(this.#room, changes, options));
  }

  /**
   * Hands the private contexts and historical ids to the two functions that write, without making
   * them public. Both are called inside mutate and so hold the lock.
   */
  get #room() {
    return { repository: this, contexts: this.#contexts, historicalIds: this.#historicalIds };
  }
}

export type CreateOptions = ApplyOptions & {
  readonly refs?: readonly Reference[];
  readonly attribution?: readonly Attribution[];
  readonly id?: string;
};

/** Whether a branch, a pin or a release of this repository keeps the commit. */
async function holdsCommit(git: Git, revision: Revision): Promise<boolean> {
  try {
    const hash = await git.commitHash(revision);
    const tip = await git.tip();
    // The tip may be missing, and then only the refs below can answer. When the commit is on the
    // branch of the tip, they need not be searched.
    if (tip && (await git.onBranch(hash, tip))) return true;
    const kept = ['refs/heads', 'refs/tags/yarex/pin', 'refs/tags/yarex/release'];
    // One ref that contains the commit is enough, so git may stop there; no output means that none
    // does.
    return (await git.run(['for-each-ref', '--count=1', '--contains', hash, ...kept])) !== '';
  } catch (error) {
    // These two mean that the commit is not to be had here. Other failures, such as a resource
    // limit, go on to the caller, or a commit that is present would be reported as missing.
    if (codeOf(error) === 'U_HISTORY' || codeOf(error) === 'E_GIT') return false;
    throw error;
  }
}
