import type { ApiDiagnostic } from '#config/api-diagnostics';
import type { PowerTracker, RunClock } from '#config/power-state';
import type { ResponsePreview } from '#config/response-preview';
import type { Environment } from '#config/user-paths';
import type { GuardVerdict, MemoryGuard, MemoryGuardReport } from '#core/memory-guard';
import type { DrainReceipt, ProcessReceipt } from '#core/process-tree';
import type { Transcript } from './transcript/transcript.ts';
import type { TokenUsage } from './transcript/transcript-events.ts';

/** One piece of work for an agent: a turn of a conversation, or an experiment. */
export interface AgentOptions {
  /** Where the agent works. */
  readonly workspace: string;
  /** Where the run's own files go. */
  readonly directory: string;
  readonly prompt: string;
  /** The user's part of the prompt; a session that takes `systemInstructions` apart is given it. */
  readonly userPrompt?: string;
  readonly systemInstructions?: string;
  readonly environment?: Environment;
  readonly canvas?: CanvasOptions | null;
  readonly compute?: ToolServer | null;
  /** Of work; the time that the computer sleeps does not count. */
  readonly timeoutMinutes?: number | null;
  readonly network?: boolean;
  /** Shared by all runs: what one installs the next one finds. */
  readonly cache?: string | null;
  readonly writableRoots?: readonly string[];
  /** Lets the agent read the project's own instructions for agents. */
  readonly allowProjectDoc?: boolean;
  readonly resumeSessionId?: string | null;
  readonly downloadSource?: string;
  readonly mirrors?: unknown;
  readonly model?: string | null;
  readonly effort?: string;
  readonly webSearch?: boolean;
  readonly connection?: ModelConnection | null;
  /** No commands at all. */
  readonly readOnly?: boolean;
  readonly access?: AgentAccess;
  readonly images?: readonly string[];
  readonly projectDirectory?: string | null;
  readonly guard?: MemoryGuard | null;
  readonly sandboxBackend?: string;
  readonly elevated?: boolean;
  /** How many may work at the same time. */
  readonly subagents?: number;
  /** Whether the host itself is at work for the run, which is why nothing is heard of the agent. */
  readonly isBusy?: (() => boolean) | null;
  readonly power?: PowerTracker;
  /** Runs the agents of other vendors, for connections that name one. */
  readonly startCliAgent?: StartCliAgent;
}

export type StartCliAgent = (driver: string, options: AgentOptions) => Promise<AgentHandle>;

/** `full` lifts the limits on writing. */
export type AgentAccess = 'read' | 'workspace' | 'full';

/** A server of tools that the agent starts, and the endpoint of the host that it calls. */
export interface ToolServer {
  /** The file that the host's own runtime runs. */
  readonly script: string;
  readonly url: string;
  readonly token: string;
}

/** Which tools of the canvas server the turn has; where nothing is said, it has them. */
export interface CanvasOptions extends ToolServer {
  readonly temporary?: boolean;
  readonly manuscript?: boolean;
  readonly paperResume?: boolean;
  readonly hasPluginTools?: boolean;
  readonly hasBrowser?: boolean;
  readonly hasRemoteSsh?: boolean;
  readonly hasWinDiag?: boolean;
  readonly hasExternalRefs?: boolean;
}

/** How an agent reaches its model. */
export interface ModelConnection {
  /** `chatgpt` for the sign-in of Codex itself. */
  readonly service?: string;
  /** An agent of another vendor, which brings its model along. */
  readonly cliDriver?: string;
  /** `key=value` for Codex, each value as in TOML. */
  readonly config?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** Who searches the web: the model's own service, the host, or nobody. */
  readonly search?: string;
  readonly label?: string;
  /** Of the service behind the chat bridge. */
  readonly bridgeOrigin?: string;
  readonly codexPath?: string;
}

export interface AgentHandle {
  readonly transcript: Transcript;
  cancelled: boolean;
  timedOut: boolean;
  wakeRecoveryTimedOut: boolean;
  reconnectExhausted: boolean;
  exceeded?: GuardVerdict;
  readonly startedAt: string;
  lastEventAt: string | null;
  suspendedMs: number;
  /** After a wake, until the model gives a sign of life. */
  recoveringFromSleep: { readonly resumedAt: string; readonly sleepDurationMs: number } | null;
  readonly invocation: AgentInvocation;
  processAudit: ProcessAudit | null;
  pid: number | null;
  readonly runClock: RunClock;
  cancel(): void;
  /** Never fails: what went wrong stands in the result. */
  readonly done: Promise<AgentRunResult>;
}

/** What was watched of a run's processes, in the end also of their ending; on Windows nothing is. */
export type ProcessAudit = ProcessReceipt & Partial<DrainReceipt> & { readonly note?: string };

/** What was started, for the records. */
export interface AgentInvocation {
  readonly command: string;
  readonly args: readonly string[];
  readonly sandbox: 'read-only' | 'workspace-write' | 'full-access';
  readonly windowsSandbox?: string;
  readonly network: boolean;
  readonly model?: string;
  readonly effort?: string;
  readonly webSearch: boolean;
  readonly webTools?: readonly string[];
  readonly connection: string;
}

export interface AgentRunResult {
  readonly status: 'completed' | 'cancelled' | 'timed-out' | 'failed';
  /** The final reply. */
  readonly summary: string;
  readonly error: string | null;
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly modelDiagnostic?: Omit<ApiDiagnostic, 'previewId'>;
  readonly modelResponsePreview?: ResponsePreview;
  readonly resources?: MemoryGuardReport | { readonly note: string };
  readonly startedAt: string;
  readonly finishedAt: string;
  readonly suspendedMs?: number;
  readonly usage: TokenUsage | null;
}

/** Of a run that still holds its place. */
export const activeStatuses: ReadonlySet<string> = new Set(['queued', 'running', 'cancelling']);
