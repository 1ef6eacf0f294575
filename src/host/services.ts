import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { SessionStore } from '#account/session-store';
import type { ConversationEntry, ExperimentView } from '#api/state';
import type { Environment } from '#config/user-paths';
import type { CliAgents, PlatformModels } from '#models/sources';
import type { ProjectActivity } from '#research/project-activity';
import type { YarexResearch } from '#research/yarex-research';
import type { RunView } from '#rules/presentation/run-view';

/**
 * What the host calls of each service. One that is not built yet stays `null`, and what needs it
 * answers with a clear error. Whoever builds it puts its class in the place of the interface here.
 */
export interface HostServices {
  readonly environment: Environment;
  /** Who is signed in. */
  readonly vontrel: SessionStore;
  readonly publicResearch: PublicResearch | null;
  readonly pluginCatalog: { invalidate(): unknown } | null;
  readonly platform: PlatformModels | null;
  readonly cliAgents: CliAgents | null;
  readonly cliInstaller: CliInstaller | null;
  readonly plugins: object | null;
  readonly featurePacks: Closable | null;
  readonly mineruPack: Closable | null;
  readonly speechPack: Closable | null;
  readonly appNotifications: AppNotifications | null;
  readonly cloudProjects: CloudProjects | null;
  readonly agentHistory: Closable | null;
  readonly analyticsPages: { readonly origin: string | null; stop(): Promise<unknown> } | null;
  readonly quota: SubscriptionQuota | null;
  readonly usage: { collect(options: { currentDirectory: string }): Promise<unknown> } | null;
}

/** The services of the open project. */
export interface ProjectSpace {
  readonly directory: string;
  readonly terminals: Terminals | null;
  readonly research: YarexResearch;
  readonly projectActivity: ProjectActivity;
  readonly sync: GitSync | null;
  readonly cloud: CloudSync | null;
  readonly conversationCloud: Follower | null;
  readonly publisher: object | null;
  readonly executions: Executions | null;
  readonly workspaceFiles: WorkspaceFiles | null;
  readonly conversation: Conversation | null;
  readonly manuscripts: Manuscripts | null;
  readonly externalChat: ExternalChat | null;
  readonly conversationMeta: ConversationMeta | null;
  readonly dshRuntime: PluginRuntime | null;
}

export interface Closable {
  close(): Promise<unknown>;
}

/** The account for which a new project is made. */
export interface InitialAccount {
  readonly site: string;
  readonly sessionGeneration: string | null;
}

/** Follows a research from outside of it. */
export interface Follower {
  initialize(account?: InitialAccount): Promise<unknown>;
  /** The research, or what was said about it, has changed. */
  changed(): unknown;
  stop(): Promise<unknown>;
}

export interface GitSync {
  initialize(): Promise<unknown>;
  view(): unknown;
  stop(): Promise<unknown>;
}

export interface CloudSync extends Follower {
  /** The site to which the project is bound, or where it is to be bound first. */
  readonly site: string | null;
}

export interface Terminals {
  list(): readonly unknown[];
  close(): Promise<unknown>;
}

export interface Executions {
  readonly active: { readonly id: string } | null;
  readonly schedulerError: string | null;
  /** Where agents reach the tools for computing. */
  computeUrl: string | null;
  list(options?: { includeArchived?: boolean }): Promise<readonly ExperimentView[]>;
  recover(): Promise<unknown>;
  stop(): Promise<unknown>;
}

export interface WorkspaceFiles {
  /** Raised when somebody else than a page changed the folders. */
  revision: number;
  initialize(): Promise<unknown>;
  roots(): readonly { readonly path: string }[];
  files(): readonly unknown[];
}

export interface Conversation {
  /** The first running turn. */
  readonly active: { readonly id: string } | null;
  readonly activeRuns: ReadonlyMap<string, unknown>;
  /** Where agents reach the tools for the research; no turn starts without it. */
  canvasUrl: string | null;
  /** What plugins and the desktop add to a turn; null when the project closes. */
  additions: TurnAdditions | null;
  waiting(): Promise<readonly unknown[]>;
  run(id: string): Promise<RunView>;
  /** All of them, newest first. A finished one is the same object as before. */
  runs(): Promise<readonly RunView[]>;
  conversations(): Promise<readonly ConversationEntry[]>;
  goals(): Promise<unknown>;
  /** The run that wrote each of these records. */
  sourceOf(ids: readonly string[]): Promise<ReadonlyMap<string, string>>;
  /** Told the id of each run that changed; the returned function ends that. */
  subscribe(listener: (run: string) => void): () => void;
  subscribeTitles(listener: (change: ConversationTitle) => void): () => void;
  newConversation(options: { force: boolean; cardId?: string }): Promise<{ conversation: string }>;
  forkConversation(conversation: string): Promise<unknown>;
  dispatch(): unknown;
  startTracking(): void;
  recover(): Promise<unknown>;
  stop(): Promise<unknown>;
}

export interface TurnAdditions {
  promptSections(): readonly unknown[];
  hasPluginTools(): boolean;
  hasBrowser(): boolean;
}

export interface ConversationTitle {
  readonly conversation: string;
  readonly title: string;
}

export interface Manuscripts {
  recover(): Promise<unknown>;
  close(): Promise<unknown>;
}

export interface ExternalChat {
  /** Whether a link to another tool's project is being changed. */
  readonly changing: boolean;
  initialize(): Promise<unknown>;
  view(): Promise<ExternalChatView>;
  close(): Promise<unknown>;
}

export interface ExternalChatView {
  readonly conversations: readonly ConversationEntry[];
  /** The folder that is linked of each source. */
  readonly links: Readonly<Record<string, string>>;
  readonly error: string | null;
}

export interface ConversationMeta {
  initialize(): Promise<unknown>;
  /** The list with the user's own titles, pins and deletions. */
  apply(conversations: readonly ConversationEntry[]): readonly ConversationEntry[];
  update(conversation: string, fields: unknown): Promise<unknown>;
}

export interface PluginRuntime {
  syncProject(): Promise<unknown>;
  stop(): Promise<unknown>;
  getSystemPromptSections(): readonly unknown[];
  listAgentTools(): readonly unknown[];
  getPluginRuntimeInfo(name: string): unknown;
  findMatchingPluginHttp(method: string, path: string): { readonly pluginName: string } | null;
  handleHttp(plugin: string, request: PluginRequest): Promise<PluginReply>;
  findMatchingPluginUpgrade(path: string): { pluginName: string; subPath: string } | null;
  proxyUpgrade(
    plugin: string,
    upgrade: { subPath: string; request: IncomingMessage; socket: Duplex; head: Buffer },
  ): void;
}

export interface PluginRequest {
  readonly method: string;
  readonly path: string;
  /** Without its question mark. */
  readonly queryString: string;
  readonly query: Readonly<Record<string, string>>;
  readonly headers: IncomingMessage['headers'];
  readonly bodyBuffer: Uint8Array;
}

export interface PluginReply {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array;
}

/** The browser that is part of a project's window. */
export interface DesktopBrowser {
  /** The language of the interface, as the shell knows it. */
  readonly language?: string;
  state(): unknown;
  setScope(directory: string, scope: string): unknown;
  close(): Promise<unknown>;
}

export interface AppNotifications {
  record(notice: AppNotice): Promise<unknown>;
}

export interface AppNotice {
  readonly kind: string;
  readonly status: 'success' | 'info' | 'warning' | 'error';
  readonly title: string;
  readonly message: string;
}

/** Turns what somebody says to a page into text; each host has its own. */
export interface SpeechHub {
  handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  close(): Promise<unknown>;
}

/** Published research, as anybody may read it. */
export interface PublicResearch {
  readonly site: string;
  publicResearch(): Promise<object>;
  publicStudy(path: string): Promise<object>;
  publicBoard(id: string): Promise<unknown>;
}

/** Brings projects from the account's cloud to this computer. */
export interface CloudProjects {
  list(): Promise<unknown>;
  delete(repository: unknown): Promise<unknown>;
  view(): unknown;
  start(request: unknown): Promise<unknown>;
  cancel(id: unknown): Promise<unknown>;
  stop(): Promise<unknown>;
}

/** Installs the coding agents of others. */
export interface CliInstaller {
  /** The name under which an agent can be installed here, if there is one. */
  find(driver: string): string | null;
  install(driver: string, options: { source: unknown; mirrors: unknown }): Promise<unknown>;
  cancel(driver: string): Promise<unknown>;
  remove(driver: string): Promise<unknown>;
}

export interface SubscriptionQuota {
  read(options: { provider: string; fresh: boolean }): Promise<unknown>;
  clearCache(): void;
}
