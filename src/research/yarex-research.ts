/*
 * Keeps the research of one project folder open and is the object through which it is read and
 * changed. Reads answer from a snapshot that `CurrentResearch` holds, while many changes are
 * imported functions that receive this object as their room and wait for a turn in `mutate`.
 * Within a turn the snapshot is refreshed, the function commits through `commit`, and the snapshot
 * follows that commit before the function goes on. Conversations have a store of their own, which
 * shares the repository and the object index. An instance has to come from `open`, since the
 * constructor alone loads nothing.
 */
import { codeOf, failure } from '#base/failure';
import { createSerialQueue } from '#base/serial-queue';
import type { Board } from '#view/board';
import type { Author, ProjectedRecord } from '#view/projected-record';
import type { Entity, YarexGraph } from '#view/research-graph';
import type { ResearchView } from '#view/research-view';
import { splitHandle } from '#view/version-handle';
import type { RepositoryChanges, YarexRepository } from '#yarex4/repository';
import type { Canvas, Context, RecordTarget, Revision, YarexRecord } from '#yarex4/types';
import { assess, echoesOwnSource } from './changes/assessments.ts';
import { addCard, updateCard } from './changes/cards.ts';
import { CanvasLayout, type LayoutChange } from './changes/layout.ts';
import { addMaterial } from './changes/materials.ts';
import { addObservation } from './changes/observations.ts';
import { readPlugins, setPlugins } from './changes/plugins.ts';
import { relateRaw, updateRelation } from './changes/relations.ts';
import { type Removal, removeMany, restoreMany } from './changes/removal.ts';
import { CurrentResearch } from './current-research.ts';
import type { DocumentReaders } from './document-readers.ts';
import type { YarexObjects } from './files/file-index.ts';
import { provideNode, provideReadingCopy } from './files/inputs.ts';
import type { YarexHistory } from './history.ts';
import { type TranscriptTools, YarexHostStore } from './host-store.ts';
import { linkCites, normalizeLinks } from './records/links.ts';
import { saveRecord } from './records/save-record.ts';
import type { CommitOptions, ResearchRoom, SavedRecord, SaveOptions } from './research-room.ts';
import { CanvasLists } from './yarex-research/canvas-lists.ts';
import { type Account, researchIdentity } from './yarex-research/identity.ts';
import { nameRecord } from './yarex-research/name-record.ts';
import { findUser, openRepository } from './yarex-research/open-repository.ts';
import { nativeTarget } from './yarex-research/record-target.ts';
import { saveSummary } from './yarex-research/summary.ts';

export interface OpenOptions {
  /** Of a research that is made here; without it the folder's. */
  readonly name?: string;
  /**
   * Goes to the repository as given; the instance keeps it as `paperEnvironment` and falls back to
   * the environment of this process.
   */
  readonly environment?: NodeJS.ProcessEnv;
  /** Who makes texts of papers and documents. */
  readonly readers?: DocumentReaders | null;
  readonly transcripts?: TranscriptTools;
}

/** The research of one open project: everything that reads or changes it does so through this. */
export class YarexResearch implements ResearchRoom {
  readonly protocol = 4;
  readonly core: YarexRepository;
  /** The name of whoever works at this computer. */
  readonly user: string;
  /** Who is signed in. */
  account: Pick<Author, 'name' | 'identifier'> | null = null;
  readonly objects: YarexObjects;
  readonly history: YarexHistory;
  /** The conversations about the research. */
  readonly repository: YarexHostStore;
  readonly canvasLayout: CanvasLayout;
  readonly readers: DocumentReaders | null;
  readonly paperEnvironment: NodeJS.ProcessEnv;
  /** Told after every operation that made a commit. */
  onChange: () => void = () => {};
  readonly #current: CurrentResearch;
  readonly #canvasLists = new CanvasLists();
  /**
   * Changes run one after another. An operation that already has a turn must not await a method
   * that calls `mutate`: the inner turn would wait for the outer one to end, and neither would
   * finish.
   */
  readonly #inTurn = createSerialQueue();

  constructor(core: YarexRepository, { user, ...options }: OpenOptions & { user: string }) {
    const { readers = null, environment = process.env, transcripts } = options;
    this.core = core;
    this.user = user;
    this.readers = readers;
    this.paperEnvironment = environment;
    this.#current = new CurrentResearch({
      core,
      user,
      // Both callbacks look at `this` only when they are called. The account may change after
      // construction, and `repository` is not assigned until a few statements further down.
      human: () => this.human(),
      onRead: (context) => this.repository.reloadConversations(context),
    });
    this.objects = this.#current.objects;
    this.history = this.#current.history;
    this.repository = new YarexHostStore({ core, objects: this.objects, owner: this, transcripts });
    this.canvasLayout = new CanvasLayout(this);
  }

  /**
   * The conversation store is initialized before the refresh, because reading the research can
   * call `onRead`, which reloads conversations from that store. If a step fails the promise
   * rejects, so no caller gets a half-opened research.
   */
  static async open(directory: string, options: OpenOptions = {}): Promise<YarexResearch> {
    const core = await openRepository(directory, options);
    // The user's name is looked up through the repository's git, so the repository has to be open
    // first.
    const research = new YarexResearch(core, { ...options, user: await findUser(core) });
    await research.repository.initialize();
    await research.refresh();
    await research.canvasLayout.open();
    return research;
  }

  get directory(): string {
    return this.core.directory;
  }

  get context(): Context {
    return this.#current.state.snapshot.context;
  }

  get head(): Revision | null {
    return this.#current.state.snapshot.head;
  }

  get canvas(): Canvas | null {
    return this.#current.state.snapshot.canvas;
  }

  get graph(): YarexGraph {
    return this.#current.state.snapshot.graph;
  }

  /** Changes with every change of a record and of the layout, not with what is said. */
  get revision(): string {
    // Signature `ab12` with a count of 3 gives `ab12:3`. Raising the count alone gives `ab12:4`,
    // so a change of layout is noticed although no record differs.
    return `${this.#current.state.snapshot.signature}:${this.canvasLayout.count}`;
  }

  /** Names whoever is signed in at a site; their commits are theirs. */
  identify(account: Account | null, site = ''): void {
    // An account without a name yields null, just as no account does. Both fields are then
    // cleared, so `human()` falls back to the computer's user and an earlier person's identity
    // does not stay on new commits.
    const identity = researchIdentity(account, site);
    this.account = identity?.author ?? null;
    this.core.git.identity = identity?.commits ?? null;
  }

  human(): Author {
    return { kind: 'human', ...(this.account ?? { name: this.user }) };
  }

  agent(model?: string): Author {
    const { name } = this.human();
    // The `||` also turns an empty model name into `unknown`. `for` holds the name of the person
    // as `human()` gives it at this moment.
    return { kind: 'agent', name: 'codex', model: model || 'unknown', for: name };
  }

  mutate<Result>(operation: () => Promise<Result>): Promise<Result> {
    return this.#inTurn(async () => {
      await this.refresh();
      // Taken after the refresh, so that commits which the refresh has just picked up do not count
      // as the work of this operation.
      const before = this.head;
      try {
        return await operation();
      } finally {
        // The result or error of the operation passes through here unchanged, unless `onChange`
        // itself throws: its error would then take their place.
        if (this.head !== before) this.onChange(); // also when it failed after a first commit
      }
    });
  }

  refresh(force?: boolean): Promise<void> {
    return this.#current.state.refresh(force);
  }

  /** Takes in a commit of the conversations, which leaves the research as it is. */
  follow(commit: { before: Revision | null; after: Revision | null }): void {
    this.#current.state.follow(commit);
  }

  read<Result>(compute: (view: ResearchView) => Result): Promise<Result> {
    return this.#current.read(compute);
  }

  /** The entity of exactly this id, if it is of one of these types. */
  entity(id: string, types: readonly string[]): Entity | null {
    const entity = this.graph.entity(id);
    // An entity that the graph finds under another id than the one asked for counts as no match,
    // and so does one of a type that is not listed.
    return entity?.id === id && types.includes(entity.type) ? entity : null;
  }

  /** Oldest first. */
  versions({ versions }: Entity): Promise<{ id: string; record: ProjectedRecord }[]> {
    // The records load side by side, yet `Promise.all` keeps the order of `versions`. One version
    // that cannot be read fails the whole call.
    return Promise.all(versions.map(async (id) => ({ id, record: await this.record(id) })));
  }

  /**
   * A handle with a revision is read as that fixed version. A bare id is looked up only among the
   * records of the current snapshot. Either way, finding nothing fails with `E_INPUT`.
   */
  async native(id: string): Promise<YarexRecord> {
    const isVersion = splitHandle(id).revision !== null;
    const record = isVersion ? (await this.record(id)).native : this.context.records.get(id);
    if (!record) throw failure('E_INPUT', `对象不存在：${id}`);
    return record;
  }

  record(id: string): Promise<ProjectedRecord> {
    // The conversation store is asked first; an id that it does not have is taken to belong to the
    // research.
    const isSaid = this.repository.has(id);
    return isSaid
      ? (this.repository.read(id) as Promise<ProjectedRecord>)
      : this.#current.record(id);
  }

  nativeTarget(id: string, options?: { current?: boolean }): Promise<RecordTarget> {
    return nativeTarget(this, id, options);
  }

  commitTime(revision: Revision): Promise<string> {
    return this.#current.revisions.timeOf(revision, this.head);
  }

  isRevisionAtOrBefore(candidate: Revision | null, target: Revision | null): Promise<boolean> {
    return this.#current.revisions.isAtOrBefore(candidate, target);
  }

  changedBasisAt(id: string, at: { time: string; execution?: string }) {
    return this.#current.changedBasisAt(id, at);
  }

  /**
   * Tries at most twice, and the second time only after `E_CONCURRENT`. What the second attempt
   * throws reaches the caller as it is, whereas other errors of the first go through `nameRecord`,
   * which may add the title of the record at fault.
   */
  async commit(changes: RepositoryChanges, options: CommitOptions): Promise<Revision> {
    const apply = () => this.core.apply(changes, { ...options, expectedRevision: this.head });
    const { revision } = await apply().catch((error) => {
      // Someone has committed in a terminal meanwhile, which need not concern the research.
      if (codeOf(error) === 'E_CONCURRENT') return apply();
      throw nameRecord(error, { changes, records: this.context.records });
    });
    // The snapshot has to move on before this returns. An operation that commits twice needs the
    // new head as its next `expectedRevision`, and `mutate` compares heads to decide whether to
    // call `onChange`.
    await this.#current.state.followCommit(revision);
    return revision as Revision;
  }

  saveRecord(record: YarexRecord, options?: SaveOptions): Promise<SavedRecord> {
    return saveRecord(this, record, options);
  }

  /** As the last of all changes that were asked for leaves it. */
  async board(): Promise<Board> {
    // An empty turn ends only after the turns asked for before it. Waiting for it lets pending
    // changes finish without holding up the queue during the reads below.
    await this.#inTurn(async () => {});
    await this.refresh();
    await this.objects.allVerified();
    return this.read((research) => {
      const { protocol, revision, context, canvas } = this;
      const { view, viewSaved } = this.canvasLayout;
      const lists = this.#canvasLists.show(research.cards(), canvas);
      return { protocol, project: context.manifest.name, revision, ...lists, view, viewSaved };
    });
  }

  /** Moves cards, names the project, or keeps where one looks. */
  layout(change: LayoutChange): Promise<void> {
    return this.canvasLayout.layout(change);
  }

  /**
   * In this and the similar methods below, the bare name in the body is the imported function, as
   * a method is reached only through `this`. `Rest` derives the parameters from that function, so
   * a new parameter there needs no edit here.
   */
  provideNode(...input: Rest<typeof provideNode>) {
    return provideNode(this, ...input);
  }

  provideReadingCopy(...input: Rest<typeof provideReadingCopy>) {
    return provideReadingCopy(this, ...input);
  }

  /** Only within `mutate`. */
  normalizeLinks<Body extends object>(text: Rest<typeof normalizeLinks<Body>>[0]) {
    return normalizeLinks(this, text);
  }

  linkCites(...text: Rest<typeof linkCites>) {
    return linkCites(this, ...text);
  }

  saveSummary(...input: Rest<typeof saveSummary>) {
    return this.mutate(() => saveSummary(this, ...input));
  }

  addCard(...input: Rest<typeof addCard>) {
    return this.mutate(() => addCard(this, ...input));
  }

  updateCard(...change: Rest<typeof updateCard>) {
    return this.mutate(() => updateCard(this, ...change));
  }

  relate(...input: Rest<typeof relateRaw>) {
    return this.mutate(() => relateRaw(this, ...input));
  }

  updateRelation(...change: Rest<typeof updateRelation>) {
    return this.mutate(() => updateRelation(this, ...change));
  }

  removeMany(...removal: Rest<typeof removeMany>) {
    return this.mutate(() => removeMany(this, ...removal));
  }

  /**
   * Takes its turn through `removeMany`, so it must not be wrapped in `mutate` again. A list of
   * one id goes in, and the first id that comes back is the answer.
   */
  async remove(id: string, removal: Removal) {
    const { deletedIds, record } = await this.removeMany([id], removal);
    return { deletedId: deletedIds[0], record };
  }

  restoreMany(...restoring: Rest<typeof restoreMany>) {
    return this.mutate(() => restoreMany(this, ...restoring));
  }

  /**
   * Works like `remove`: `restoreMany` takes the turn, and `restoredId` is undefined should the
   * returned list be empty.
   */
  async restore(id: string, options?: { author?: Author }) {
    const { restoredIds, record } = await this.restoreMany([id], options);
    return { restoredId: restoredIds[0], record };
  }

  /**
   * Takes no turn here, in contrast to `addObservation`: the imported function starts at once,
   * even while another change is running.
   */
  addMaterial(...input: Rest<typeof addMaterial>) {
    return addMaterial(this, ...input);
  }

  addObservation(...input: Rest<typeof addObservation>) {
    return this.mutate(() => addObservation(this, ...input));
  }

  assess(...input: Rest<typeof assess>) {
    return assess(this, ...input);
  }

  echoesOwnSource(...question: Rest<typeof echoesOwnSource>) {
    return echoesOwnSource(this, ...question);
  }

  plugins() {
    return readPlugins(this);
  }

  setPlugins(...plugins: Rest<typeof setPlugins>): Promise<void> {
    return this.mutate(async () => {
      await setPlugins(this, ...plugins);
      // Raising the count changes `revision`, so whoever compares revisions notices the new
      // plugins even where the signature stays the same.
      this.canvasLayout.count++;
    });
  }
}

/** What an operation takes after the room that it works in. */
type Rest<Operation> = Operation extends (room: never, ...rest: infer Rest) => unknown
  ? Rest
  : never;
