import type { AccountService, StatePart, StateStatus } from '#api/state';
import type { ExternalChatView, ProjectSpace } from './services.ts';
import { jsonText } from './snapshot/json-text.ts';
import { KeptReading } from './snapshot/kept-reading.ts';
import {
  type Part,
  readBoardPart,
  readChat,
  readExperiments,
  readWorkspace,
} from './snapshot/parts.ts';
import type { Studio } from './studio.ts';

/** The state of a project as pages show it. */
export interface Snapshot {
  /** Changes with any of the rest. */
  readonly tag: string;
  readonly status: StateStatus;
  readonly parts: Readonly<Record<StatePart, Part>>;
  readonly revisions: Readonly<Record<StatePart, string>>;
}

/** Every page asks for the state each second: what did not change is neither read nor written anew. */
export class Snapshots {
  readonly #studio: Pick<Studio, 'space' | 'models' | 'options'>;
  readonly #board = new KeptReading<Part>();
  readonly #experiments = new KeptReading<Part>();
  readonly #chat = new KeptReading<Part>();
  readonly #external = new KeptReading<ExternalChatView | undefined>();
  readonly #workspace = new KeptReading<Part>();
  #isViewOld = false;

  constructor(studio: Pick<Studio, 'space' | 'models' | 'options'>) {
    this.#studio = studio;
  }

  /** A new page also needs to know where somebody looked last on the board. */
  async read(account: AccountService, { isNewPage = false } = {}): Promise<Snapshot> {
    if (isNewPage && this.#isViewOld) this.drop();
    const { space } = this.#studio;
    const [board, experiments, chat, workspace] = await Promise.all(this.#readParts(space));
    const parts = { board, experiments, chat, workspace };
    const revisions = {
      board: board.tag,
      experiments: experiments.tag,
      chat: chat.tag,
      workspace: workspace.tag,
    };
    const status = this.#readStatus(space, account);
    return { tag: jsonText([status, revisions]).tag, status, parts, revisions };
  }

  /** Something has been written. */
  drop(): void {
    this.#board.drop();
    this.#chat.drop();
    this.#workspace.drop();
    this.#isViewOld = false;
  }

  /** The project closes. */
  dropAll(): void {
    this.drop();
    this.#experiments.drop();
    this.#external.drop();
  }

  /** Only where somebody looks has been written, which open pages know. */
  keepView(): void {
    this.#isViewOld = true;
  }

  #readParts(space: ProjectSpace) {
    const { research, conversation, executions, workspaceFiles, externalChat } = space;
    const isTalking = Boolean(conversation?.active);
    const isBusy = isTalking || Boolean(executions?.active);
    const basis = [
      space,
      research.revision,
      research.repository.local, // another one when something new was said
      conversation?.active?.id,
      executions?.active?.id,
    ];
    const readExternal = () =>
      this.#external.read([space], {
        keepMs: isTalking ? 3000 : 0,
        read: async () => externalChat?.view(),
      });
    return [
      // Somebody may also commit in a terminal.
      this.#board.read(basis, { keepMs: 1500, read: () => readBoardPart(space) }),
      this.#experiments.read([...basis, executions?.schedulerError], {
        keepMs: executions?.active ? 0 : Number.POSITIVE_INFINITY,
        read: () => readExperiments(space),
      }),
      this.#chat.read(basis, {
        keepMs: isBusy ? 0 : 1500,
        read: async () => readChat(space, await readExternal()),
      }),
      this.#workspace.read([space, workspaceFiles?.revision], {
        keepMs: 5000,
        read: () => readWorkspace(space),
      }),
    ] as const;
  }

  #readStatus(space: ProjectSpace, accountService: AccountService): StateStatus {
    const { models, options } = this.#studio;
    return {
      accountService,
      experimentError: space.executions?.schedulerError ?? null,
      modelCatalogVersion: models.version,
      directory: space.directory,
      workspaceRevision: space.workspaceFiles?.revision ?? 0,
      terminals: space.terminals?.list() ?? [],
      browsers: options.browser?.state() ?? { available: false, tabs: [] },
      projectSync: space.sync?.view() ?? null,
      activeRunId: space.conversation?.active?.id,
    };
  }
}
