import type { RunView } from '#rules/presentation/run-view';
import type { Board, BoardNode } from '#view/board';

/**
 * The answer of `GET /api/state`. The query names the tag of the state that a page has, and the
 * revision of each part; parts that are the same are left out.
 */
export type StateAnswer = UnchangedState | ChangedState;

export interface UnchangedState {
  readonly unchanged: true;
  readonly tag: string;
}

export type ChangedState = StateStatus &
  Partial<BoardPart & ExperimentsPart & ChatPart & WorkspacePart> & {
    readonly tag: string;
    readonly revisions: Readonly<Record<StatePart, string>>;
  };

export type StatePart = 'board' | 'experiments' | 'chat' | 'workspace';

export interface BoardPart {
  readonly board: ProjectBoard;
}

export interface ExperimentsPart {
  readonly experiments: readonly ExperimentView[];
}

export interface ChatPart {
  /** Newest first. */
  readonly runs: readonly RunView[];
  /** Also those that were had elsewhere; the one with the latest change first. */
  readonly conversations: readonly ConversationEntry[];
  readonly goals: unknown;
  readonly externalChat: {
    /** The folder that is linked of each source. */
    readonly links: Readonly<Record<string, string>>;
    readonly error: string | null;
  };
}

export interface WorkspacePart {
  readonly workspaceFolders: readonly unknown[];
  readonly workspaceFiles: readonly unknown[];
}

/** What every answer has. */
export interface StateStatus {
  readonly accountService: AccountService;
  readonly experimentError: string | null;
  /** Goes up when the menu of models may have changed. */
  readonly modelCatalogVersion: number;
  readonly directory: string;
  readonly workspaceRevision: number;
  readonly terminals: readonly unknown[];
  readonly browsers: unknown;
  readonly projectSync: unknown;
  readonly activeRunId?: string;
}

/** For whom the page acts. */
export interface AccountService {
  readonly site: string;
  readonly sessionGeneration: string | null;
}

export interface ProjectBoard extends Board {
  readonly nodes: readonly ProducedNode[];
  readonly deletedCards: readonly ProducedNode[];
}

export type ProducedNode = BoardNode & {
  /** Of the run that wrote it. */
  readonly runId?: string;
};

export interface ExperimentView {
  readonly id: string;
  readonly attempts: readonly RunView[];
  /** Of the run in which it was discussed. */
  readonly discussionRunId?: string;
  readonly [detail: string]: unknown;
}

export interface ConversationEntry {
  readonly id: string;
  readonly updatedAt: string;
  readonly [detail: string]: unknown;
}

/** What `GET /api/chat/stream` tells. */
export type ChatEvent = RunEvent | RunDelta | TitleEvent;

export interface RunEvent {
  readonly type: 'run';
  readonly directory: string;
  readonly activeRunId?: string;
  readonly run: RunView;
}

/**
 * Text that was added to the last message of a run and to its summary. A page that holds other
 * lengths, or another message, reads the state instead.
 */
export interface RunDelta {
  readonly type: 'run-delta';
  readonly directory: string;
  readonly id: string;
  readonly msgId: string;
  readonly baseMsgLen: number;
  readonly baseSummaryLen: number;
  readonly msgAppend: string;
  readonly summaryAppend: string;
  readonly lastEventAt?: string | null;
}

export interface TitleEvent {
  readonly type: 'conversation-title';
  readonly directory: string;
  readonly conversation: string;
  readonly title: string;
}
