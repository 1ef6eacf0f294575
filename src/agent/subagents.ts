import type { SubagentEntry } from '#research/host-store';
import { findRollout } from './subagents/find-rollout.ts';
import { GrowingLog } from './subagents/growing-log.ts';
import { type Payload, parseRecord } from './subagents/session-record.ts';
import { readSpawned } from './subagents/spawned-agent.ts';
import { SubagentLog, type SubagentView } from './subagents/subagent-log.ts';
import type { TokenUsageInfo } from './transcript/transcript-events.ts';

export { findRollout } from './subagents/find-rollout.ts';
export { type SubagentView, subagentName, subagentView } from './subagents/subagent-log.ts';
export { findActivity, withSubagents } from './subagents/with-subagents.ts';

export interface SubagentsOptions {
  /** The folder where Codex keeps its session logs. */
  readonly sessions: string;
  /** Of the main agent. */
  readonly transcript: { readonly threadId: string | null; readonly timeline: readonly unknown[] };
  /** How long that agent's own session log was before the turn. */
  readonly initialOffset?: number;
}

export interface FollowedSubagent extends SubagentEntry {
  /** Its session log, once there is one. */
  readonly file: string | null;
  readonly view: SubagentView | null;
}

/**
 * The subagents of a running turn. What they do is not among the events of the main agent, so it is
 * followed in the session logs that Codex writes for each of them.
 */
export class Subagents {
  /** As the main agent's log told it last. */
  tokenUsage: TokenUsageInfo | null = null;
  readonly #options: SubagentsOptions;
  readonly #log: GrowingLog;
  readonly #spawnCalls = new Set<string>();
  readonly #children = new Map<string, Child>();
  #running: Promise<void> | null = null;

  constructor(options: SubagentsOptions) {
    const { sessions, transcript, initialOffset } = options;
    this.#options = options;
    this.#log = new GrowingLog(
      async () => transcript.threadId && findRollout(sessions, transcript.threadId),
      initialOffset,
    );
  }

  /** Reads what was logged since the last time. */
  poll(): Promise<void> {
    this.#running ??= this.#read().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /** In the order in which they were found. */
  entries(): FollowedSubagent[] {
    return Array.from(this.#children.values(), ({ log, session: _, ...entry }) => ({
      ...entry,
      file: log.file,
    }));
  }

  async #read(): Promise<void> {
    for await (const line of this.#log.newLines()) {
      const record = parseRecord(line);
      if (record) this.#take(record.payload);
    }
    for (const child of this.#children.values()) {
      let hasGrown = false;
      for await (const line of child.log.newLines()) {
        child.session.push(line);
        hasGrown = true;
      }
      if (hasGrown) child.view = child.session.view();
    }
  }

  #take(payload: Payload): void {
    if (payload.type === 'token_count') this.tokenUsage = payload.info ?? this.tokenUsage;
    const spawned = readSpawned(payload, this.#spawnCalls);
    if (!spawned || this.#children.has(spawned.thread)) return;
    const { sessions, transcript } = this.#options;
    this.#children.set(spawned.thread, {
      ...spawned,
      at: transcript.timeline.length,
      view: null,
      log: new GrowingLog(() => findRollout(sessions, spawned.thread)),
      session: new SubagentLog(),
    });
  }
}

type Child = Omit<FollowedSubagent, 'file'> & {
  view: SubagentView | null;
  readonly log: GrowingLog;
  readonly session: SubagentLog;
};
