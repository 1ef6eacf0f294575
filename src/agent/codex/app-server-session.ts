import type {
  EventEntry,
  TokenUsageInfo,
  TranscriptEvent,
} from '#agent/transcript/transcript-events';
import { isObject } from '#base/is-object';
import { OpenItems } from './app-server-session/open-items.ts';
import { formatAppServerTurnError } from './app-server-session/turn-error.ts';
import { type SessionOptions, TurnRequests } from './app-server-session/turn-requests.ts';
import { TurnUsage } from './app-server-session/turn-usage.ts';

/** What one line of the program's output leads to. */
export interface SessionStep {
  readonly events: readonly EventEntry[];
  /** Whole lines for the program's standard input. */
  readonly writes: readonly string[];
  /** The turn is over: once its input is closed, the program ends. */
  readonly shouldExit: boolean;
}

export function createCodexAppServerSession(options: SessionOptions): AppServerSession {
  return new AppServerSession(options);
}

/**
 * One turn of Codex as an app server: it digests what the program prints, and says what to write
 * to it. The process itself is the caller's.
 */
export class AppServerSession {
  threadId: string | null;
  turnId: string | null = null;
  finished = false;
  readonly #requests: TurnRequests;
  readonly #usage: TurnUsage;
  readonly #items = new OpenItems();
  #isThreadTold = false;
  #lastError = '';

  constructor(options: SessionOptions) {
    this.#requests = new TurnRequests(options);
    this.threadId = this.#requests.resumedThread;
    this.#usage = new TurnUsage({ isResumed: this.threadId !== null });
  }

  /** The first thing to write. */
  get initialStdin(): string {
    return this.#requests.initialize();
  }

  get tokenUsageInfo(): TokenUsageInfo | null {
    return this.#usage.info;
  }

  get lastMessageText(): string {
    return this.#items.lastMessageText;
  }

  /** What stops the turn, while there is one to stop. */
  interruptPayload(): string | null {
    const { threadId, turnId, finished } = this;
    return threadId && turnId && !finished ? this.#requests.interrupt({ threadId, turnId }) : null;
  }

  /** Takes one line of the program's standard output. */
  push(line: string): SessionStep {
    const wasFinished = this.finished;
    const message = parseMessage(line);
    const step = message && this.#take(message);
    return { events: [], writes: [], ...step, shouldExit: this.finished && !wasFinished };
  }

  /** Once the program has ended: what was streamed and stands in no stored event yet. */
  flush(): EventEntry[] {
    return this.#items.flush();
  }

  #take({ id, method, params, result, error }: Message): Partial<SessionStep> {
    if (typeof method !== 'string') return this.#takeAnswer({ id, result, error });
    // Nobody can be asked during a turn, and the program would wait for an answer.
    if (id !== undefined) return { writes: [this.#requests.refuse(id)] };
    return { events: this.#takeNotification(method, Object(params)) };
  }

  #takeAnswer({ id, result, error }: Message): Partial<SessionStep> {
    if (!(Number(id) <= 3)) return {}; // of an interrupt, which may come too early or too late
    if (error) return { events: this.#fail(Object(error).message || JSON.stringify(error)) };
    const { thread, turn } = Object(result);
    switch (id) {
      case 1:
        return { writes: this.#requests.openThread() };
      case 2: {
        const events = this.#adoptThread(thread);
        return { events, writes: [this.#requests.startTurn(this.threadId)] };
      }
      default:
        this.#adoptTurn(turn);
        return {};
    }
  }

  #fail(message: string): EventEntry[] {
    if (this.finished) return [];
    this.finished = true;
    return stored({ type: 'turn.failed', error: { message } });
  }

  #takeNotification(method: string, params: Message): EventEntry[] {
    if (this.#isForeign(params)) return [];
    switch (method) {
      case 'thread/started':
        return this.#adoptThread(params.thread);
      case 'turn/started':
        this.#usage.startTurn();
        this.#adoptTurn(params.turn);
        return [];
      case 'turn/completed':
        return [...this.#tellThread(), ...this.#complete(Object(params.turn))];
      case 'thread/tokenUsage/updated':
        this.#usage.update(Object(params.tokenUsage));
        return [];
      case 'error':
        this.#lastError = formatAppServerTurnError(params.error) || '模型连接异常。';
        return stored({ type: 'error', message: this.#lastError });
      case 'warning':
        return translateWarning(String(params.message));
      default: {
        const events = this.#items.take(method, params);
        return events.length > 0 ? [...this.#tellThread(), ...events] : events;
      }
    }
  }

  /** Subagents have threads of their own, which report through the same pipe. */
  #isForeign({ threadId, thread }: Message): boolean {
    const named = threadId ?? Object(thread).id;
    return Boolean(this.threadId && named && named !== this.threadId);
  }

  #adoptThread(thread: unknown): EventEntry[] {
    this.threadId ||= Object(thread).id || null;
    return this.#tellThread();
  }

  #tellThread(): EventEntry[] {
    if (this.#isThreadTold || !this.threadId) return [];
    this.#isThreadTold = true;
    return stored({ type: 'thread.started', thread_id: this.threadId });
  }

  #adoptTurn(turn: unknown): void {
    this.turnId = Object(turn).id || this.turnId;
  }

  /** A turn that was interrupted ends without an event: who did it knows. */
  #complete({ status, error }: Message): EventEntry[] {
    this.finished = true;
    const { ofTurn: usage } = this.#usage;
    if (status === 'completed') return stored({ type: 'turn.completed', usage });
    if (status !== 'failed') return [];
    const message = formatAppServerTurnError(error) || this.#lastError || 'Agent 未正常完成。';
    return stored({ type: 'turn.failed', error: { message } });
  }
}

type Message = Readonly<Record<string, unknown>>;

/** Null for whatever else a program may print: the log of the run has it. */
function parseMessage(line: string): Message | null {
  try {
    const message: unknown = JSON.parse(line);
    return isObject(message) ? message : null;
  } catch {
    return null;
  }
}

/** Only this one says something about the run; the others are meant for users of the program. */
function translateWarning(message: string): EventEntry[] {
  if (!/^Model metadata for .* not found/.test(message)) return [];
  return stored({ type: 'item.completed', item: { type: 'error', message } });
}

function stored(event: TranscriptEvent): EventEntry[] {
  return [{ event, ephemeral: false }];
}
