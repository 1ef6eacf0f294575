import { glob } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { createSerialQueue } from '#base/serial-queue';
import { ObjectStore } from '#core/object-store';
import type { RecordGraph } from '#core/record-graph';
import type { Cite, ProjectedRecord } from '#view/projected-record';
import type { YarexGraph } from '#view/research-graph';
import type { YarexRepository } from '#yarex4/repository';
import type { Context, FileTarget, Manifest, Revision } from '#yarex4/types';
import { archive } from './files/archive.ts';
import type { YarexObjects } from './files/file-index.ts';
import type {
  ConversationWrite,
  RecordToWrite,
  WritingRoom,
} from './host-store/conversation-write.ts';
import { readExecutorId } from './host-store/executor-id.ts';
import { fitConversation, fitTurn } from './host-store/fit-document.ts';
import { type HostEntry, HostIndex, listDocuments, outlineOf } from './host-store/host-index.ts';
import type {
  HostBody,
  HostRecord,
  HostRecordInput,
  MessageBody,
} from './host-store/host-record.ts';
import { withLongParts } from './host-store/long-parts.ts';
import { TemporaryTurns } from './host-store/temporary-turns.ts';
import type { TranscriptTools } from './host-store/transcript-tools.ts';
import { withWholeCharacters } from './host-store/whole-characters.ts';
import { type Writer, writers } from './host-store/writers.ts';
import { stripUndefined } from './records/documents.ts';

export { compactTranscriptView } from './host-store/compact-transcript.ts';
export type * from './host-store/host-record.ts';
export type * from './host-store/transcript-tools.ts';

/** The research that the conversations are about. */
export interface StoreOwner {
  readonly graph: YarexGraph;
  record(id: string): Promise<ProjectedRecord>;
  /** Learns of a commit made here, which changes nothing of the research itself. */
  follow(commit: { before: Revision | null; after: Revision | null }): void;
}

export interface StoreOptions {
  readonly core: YarexRepository;
  readonly objects: YarexObjects;
  readonly owner: StoreOwner;
  readonly transcripts?: TranscriptTools;
}

type ConversationChanges = Parameters<YarexRepository['saveConversationData']>[0];

/**
 * The conversations of one research. Others write and read them as records, one for each event: a
 * message, its answer, a title. What is kept are the documents of the repository.
 */
export class YarexHostStore {
  readonly core: YarexRepository;
  /** Told the id of every record written here. */
  onLocalWrite: (id: string) => void = () => {};
  /** Installed by whoever runs experiments: ends an execution that was left open. */
  finishExecution: ((start: unknown, body: HostBody) => Promise<string>) | null = null;
  readonly #objects: YarexObjects;
  readonly #owner: StoreOwner;
  readonly #transcripts: TranscriptTools | null;
  readonly #temporary: TemporaryTurns;
  readonly #enqueue = createSerialQueue();
  #executorId = '';
  #logs!: ObjectStore;
  #context: Context | null = null;
  #index = new HostIndex([]);

  constructor({ core, objects, owner, transcripts }: StoreOptions) {
    this.core = core;
    this.#objects = objects;
    this.#owner = owner;
    this.#transcripts = transcripts ?? null;
    this.#temporary = new TemporaryTurns(core.directory);
  }

  /** Comes first. What the repository holds is there after the first reload. */
  async initialize(): Promise<void> {
    this.#executorId = await readExecutorId(this.directory);
    const archives = join(this.directory, '.sylvent/archive-v4');
    const archived = await Array.fromAsync(glob('*/private/objects', { cwd: archives }));
    this.#logs = new ObjectStore({
      directories: [join(this.directory, '.sylvent/logs/objects')],
      readOnly: archived.map((folder) => join(archives, folder)),
      staging: join(this.directory, '.sylvent/staging'),
      fallback: this.#objects,
    });
    await this.#temporary.load();
  }

  get directory(): string {
    return this.core.directory;
  }

  /** Names this computer as the executor of experiments. */
  get executorId(): string {
    return this.#executorId;
  }

  /** As the last reload found it. */
  get manifest(): Manifest | null {
    return this.#context?.manifest ?? null;
  }

  get research(): YarexGraph {
    return this.#owner.graph;
  }

  /** Which records there are of a type, and which cite a record. */
  get local(): RecordGraph {
    return this.#index.graph;
  }

  /** What belongs to the research, and what stays on this machine. */
  get zones() {
    const { entries, graph } = this.#index;
    const records = { ids: () => [...entries.keys()] };
    return {
      research: { objects: this.#objects },
      local: { records, graph, objects: this.#logs },
    };
  }

  /** Takes in what a reading of the repository found; what is the same as before costs nothing. */
  reloadConversations(context: Context): void {
    this.#context = context;
    const documents = listDocuments(context.conversations.values(), this.#temporary.all());
    const before = new Set(this.#index.documents);
    const added = documents.filter((document) => !before.has(document));
    if (added.length === 0 && documents.length === before.size) return;
    for (const document of added) this.#objects.registerCited(document);
    this.#index = new HostIndex(documents);
  }

  has(id: string): boolean {
    return this.#index.entries.has(id);
  }

  /** Every message, the oldest first; of a long one only the beginning. */
  messages(): HostRecord<MessageBody>[] {
    const records = [...this.#index.entries.values()].map(({ record }) => record);
    return records.filter(
      (record) => record.type === 'sylvent.message',
    ) as HostRecord<MessageBody>[];
  }

  /** Notes a record that is kept elsewhere, until the next reload. */
  index(id: string, record: Pick<HostRecord, 'type' | 'cites'>): void {
    this.local.add(id, outlineOf(record));
  }

  /** A record of the conversations with all of its text; any other id belongs to the research. */
  async read(id: string): Promise<HostRecord | ProjectedRecord> {
    const entry = this.#index.entries.get(id);
    return entry ? this.#complete(entry) : this.#owner.record(id);
  }

  async #complete({ record, turn }: HostEntry): Promise<HostRecord> {
    if (!turn) return record;
    const store = this.#temporary.has(turn.id) ? this.#temporary : this.core;
    const whole = record.type === 'sylvent.turn' ? await store.readTurn(turn) : turn;
    return withLongParts(record, { turn: whole, objects: this.#objects });
  }

  /** Stores a record; it can be read under the returned id from then on, and stays as it is. */
  async write(input: HostRecordInput): Promise<string> {
    const { type, id = '', author, body: given = {}, ...more } = withWholeCharacters(input);
    const { yarexCites = [], ...body } = given;
    if (type === 'execution-end' && this.finishExecution) {
      return this.finishExecution(body.start, { ...body, status: 'failed' });
    }
    if (!type.startsWith('sylvent.')) {
      throw failure('E_INPUT', 'YAREX 4.1 共享内容只能通过原生数据层写入。');
    }
    const writeRecord = writers.get(type);
    if (!writeRecord) throw failure('E_INPUT', `不支持的对话记录类型：${type}`);
    const { time = new Date().toISOString(), cites = [] } = more;
    const allCites = [...cites, ...(yarexCites as Cite[])];
    const record = { id, author, time, cites: allCites, body: body as never };
    // One after the other, for each begins with the documents as the one before left them.
    return this.#enqueue(async () => (this.has(id) ? id : this.#store(writeRecord, record)));
  }

  /** Once more when somebody commits in a terminal meanwhile: that must not cost anyone a turn. */
  async #store(writeRecord: Writer, record: RecordToWrite<never>): Promise<string> {
    for (let { id } = record, tries = 5; ; tries--) {
      const head = await this.core.git.revision();
      const written = await writeRecord(await this.#openRoom(head), { ...record, id });
      id = written.id;
      try {
        if (await this.#keep(written)) this.onLocalWrite(id);
        return id;
      } catch (error) {
        if (tries === 1 || (await this.core.git.revision()) === head) throw error;
      }
    }
  }

  async #openRoom(head: Revision | null): Promise<WritingRoom> {
    const { conversations } = await this.core.context(head);
    return {
      conversations,
      temporary: this.#temporary,
      objects: this.#objects,
      logs: this.#logs,
      transcripts: this.#transcripts,
    };
  }

  /** False when the record needs no document. */
  async #keep(written: ConversationWrite): Promise<boolean> {
    const { message, conversation, turn, temporaryTurn } = written;
    if (temporaryTurn) {
      await this.#temporary.write(stripUndefined(temporaryTurn));
      if (this.#context) this.reloadConversations(this.#context);
    } else if (message) {
      await this.commitConversationData(
        { conversations: conversation && [conversation], turns: turn && [turn] },
        { message },
      );
    }
    return Boolean(temporaryTurn || message);
  }

  /** Commits documents of conversations; they can be read as records from then on. */
  async commitConversationData(
    { conversations = [], turns = [], ...removals }: ConversationChanges,
    options?: { message?: string },
  ): ReturnType<YarexRepository['saveConversationData']> {
    const changes = {
      ...removals,
      conversations: conversations.map((meta) => fitConversation(stripUndefined(meta))),
      turns: turns.map((turn) => fitTurn(stripUndefined(turn))),
    };
    const commit = await this.core.saveConversationData(changes, options);
    this.#owner.follow({ before: commit.beforeRevision, after: commit.revision });
    this.reloadConversations(await this.core.context(commit.revision));
    return commit;
  }

  /** Puts a file of a conversation beside the user's own, or finds the same there. */
  placeChatBytesInWorkspace(
    bytes: Uint8Array,
    { path, mediaType }: { path: string; mediaType: string },
  ): Promise<FileTarget> {
    return archive({ objects: this.#objects }, bytes, { preferredPath: path, mediaType });
  }

  async check(options?: Parameters<YarexRepository['check']>[0]) {
    const report = await this.core.check(options);
    const errors = report.issues.filter(({ severity }) => severity === 'error');
    return { ...report, ok: errors.length === 0, problems: errors.map(({ message }) => message) };
  }

  /** Returns once the last write is through. */
  close(): Promise<void> {
    return this.#enqueue(async () => {});
  }
}
