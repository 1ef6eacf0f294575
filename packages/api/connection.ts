import type { StatedMode } from '#rules/models/platform-modes';

/** The answer of `GET /api/connection`. Of keys it holds hints: an ellipsis and their last letters. */
export interface ConnectionView {
  /** The default key of each API service, by its id. */
  readonly keys: Readonly<Record<string, string | null>>;
  /** By the id of the service and that of the key. */
  readonly namedKeys: Readonly<Record<string, Readonly<Record<string, string | null>>>>;
  readonly chatgpt: ChatgptStatus;
  readonly cliAgents: readonly CliAgentStatus[];
  readonly platform: PlatformCatalog;
  /** Null before the first sign-in. */
  readonly login: LoginView | null;
  /** In milliseconds. */
  readonly lastAutoDetectAt: number | null;
}

/** Whether the ChatGPT subscription is signed in. */
export interface ChatgptStatus {
  readonly loggedIn: boolean;
  readonly method: 'chatgpt' | 'apikey' | 'other' | null;
  readonly email?: string | null;
  readonly plan?: string | null;
  readonly error?: string;
  /** The sign-in stands, but its service no longer accepts it. */
  readonly authExpired?: boolean;
}

/** How the sign-in to ChatGPT is going, or how it went. */
export interface LoginView {
  readonly status: 'waiting' | 'done' | 'failed' | 'cancelled';
  readonly method: 'browser' | 'device';
  readonly url: string | null;
  /** What the user types on the page of a device sign-in. */
  readonly code: string | null;
  readonly error: string | null;
  readonly startedAt: string;
  readonly finishedAt: string | null;
}

/** One of the coding agents of others on this computer. */
export interface CliAgentStatus {
  readonly id: string;
  readonly [detail: string]: unknown;
}

/** The answer of `POST /api/cli-agents/<driver>`. */
export interface InstalledCliAgent {
  readonly agent: CliAgentStatus | null;
  readonly cliAgents: readonly CliAgentStatus[];
}

/** The models that the account's website offers; also the answer of `GET /api/platform/models`. */
export interface PlatformCatalog {
  readonly enabled: boolean;
  readonly canUse: boolean;
  readonly reason?: string;
  readonly accountId?: string | null;
  readonly credits?: unknown;
  readonly models: readonly PlatformModel[];
  readonly modes?: readonly StatedMode[];
}

export interface PlatformModel {
  readonly id: string;
  readonly name?: string;
  readonly efforts?: readonly string[];
  readonly defaultEffort?: string;
  readonly available?: boolean;
  readonly isDefault?: boolean;
  readonly [detail: string]: unknown;
}
