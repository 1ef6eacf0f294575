import { parseObject } from '#base/parse-object';
import { type Payload, textOf } from './session-record.ts';

export interface SpawnedAgent {
  readonly thread: string;
  readonly path: string | null;
  readonly nickname: string | null;
}

/**
 * The subagent that a record of the main agent's log tells of. Depending on its version, Codex logs
 * that it started, or names it in its reply to the call; `calls` are those that await their reply.
 */
export function readSpawned(payload: Payload, calls: Set<string>): SpawnedAgent | null {
  const { type, name, call_id, output } = payload;
  if (type === 'function_call' && name === 'spawn_agent') calls.add(call_id);
  if (type === 'function_call_output' && calls.delete(call_id)) {
    const { agent_id: thread, nickname = null } = Object(parseObject(textOf(output)));
    return thread ? { thread, path: null, nickname } : null;
  }
  const { kind, agent_thread_id: thread, agent_path: path = null } = payload.item ?? payload;
  return kind === 'started' && thread ? { thread, path, nickname: null } : null;
}
