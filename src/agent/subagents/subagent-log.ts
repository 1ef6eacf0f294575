import { storedLines } from '#agent/transcript/stored-lines';
import { type Payload, parseRecord, type SessionRecord } from './session-record.ts';
import { SubagentWork, type WorkView } from './subagent-work.ts';

export interface SubagentView extends WorkView {
  readonly thread: string | null;
  /** Its place among the agents, like that of a file: the last part is its name. */
  readonly path: string | null;
  readonly name: string;
  readonly nickname: string | null;
  readonly startedAt: string | null;
}

/** What a stored session log tells of its agent. */
export async function subagentView(log: Uint8Array): Promise<SubagentView> {
  const session = new SubagentLog();
  for await (const line of storedLines(log)) session.push(line);
  return session.view();
}

/** The session log of a subagent, read line by line. */
export class SubagentLog {
  #meta: Payload | null = null;
  #position = -1;
  #tasks = 0;
  #certainty = 0;
  #startedAt: string | null = null;
  #work: SubagentWork | null = null;

  push(line: string): void {
    const record = parseRecord(line);
    if (!record) return;
    this.#position += 1;
    if (record.type === 'session_meta') this.#meta ??= record.payload;
    const certainty = this.#findBeginning(record);
    if (certainty > this.#certainty) {
      this.#certainty = certainty;
      this.#startedAt = record.timestamp;
      this.#work = this.#createWork();
    }
    this.#work?.take(record, this.#position);
  }

  view(): SubagentView {
    const { thread, path, nickname } = identify(this.#meta);
    const startedAt = this.#startedAt ?? this.#meta?.timestamp ?? null;
    const work = (this.#work ?? this.#createWork()).view();
    return { thread, path, name: subagentName(path, nickname), nickname, startedAt, ...work };
  }

  /**
   * How certain it is that the agent's own work begins with this record. Before it may stand what
   * the agent's parent had said and done by then, and older logs do not tell where that ends.
   */
  #findBeginning({ ordinal, payload }: SessionRecord): number {
    const { subagent_history_start_ordinal: start, multi_agent_version } = this.#meta ?? {};
    if (start !== undefined) return ordinal === start ? 2 : 0;
    const { path } = identify(this.#meta);
    if (path && payload.type === 'agent_message' && payload.recipient === path) return 2;
    if (multi_agent_version === 'v1') return 1;
    if (payload.type === 'task_started') this.#tasks += 1;
    return this.#tasks === 2 ? 1 : 0;
  }

  #createWork(): SubagentWork {
    const { thread, path } = identify(this.#meta);
    const prefix = thread ? `${thread.slice(-12)}.` : '';
    return new SubagentWork({ path, prefix });
  }
}

function identify(meta: Payload | null) {
  const { id, source, agent_path, agent_nickname } = meta ?? {};
  const spawn = source?.subagent?.thread_spawn;
  return {
    thread: textOrNull(id),
    path: textOrNull(agent_path ?? spawn?.agent_path),
    nickname: textOrNull(agent_nickname ?? spawn?.agent_nickname),
  };
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

/** The last part of its path, for want of one its nickname. */
export function subagentName(path?: string | null, nickname?: string | null): string {
  return path?.split('/').findLast(Boolean) ?? (nickname || '子任务');
}
