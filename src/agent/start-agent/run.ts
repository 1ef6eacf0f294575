import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentHandle } from '#agent/agent-run';
import type { TranscriptEvent } from '#agent/transcript/transcript-events';
import type { AgentProcess } from './agent-process.ts';

/** An agent at work. */
export interface Run {
  readonly handle: AgentHandle;
  readonly agent: AgentProcess;
  readonly logs: RunLogs;
}

/** The handle of a run that begins. */
export function createHandle(given: Omit<AgentHandle, keyof typeof untouched>): AgentHandle {
  return { ...untouched, ...given };
}

const untouched = {
  cancelled: false,
  timedOut: false,
  wakeRecoveryTimedOut: false,
  reconnectExhausted: false,
  lastEventAt: null,
  suspendedMs: 0,
  recoveringFromSleep: null,
  processAudit: null,
};

/** Who writes waits for it: so a slow disk slows the agent down, and nothing piles up in memory. */
export interface RunLogs {
  /** What the program prints, as it is. */
  readonly output: FileHandle;
  readonly errors: FileHandle;
  /** What the transcript is read from later; the same as `output` where the program prints just that. */
  readonly events: FileHandle;
  close(): Promise<void>;
}

export async function openLogs(directory: string, { printsEvents = false } = {}): Promise<RunLogs> {
  await using opened = new AsyncDisposableStack(); // closes them all when one cannot be opened
  const create = async (name: string) => opened.use(await open(join(directory, name), 'w', 0o600));
  const events = await create('events.jsonl');
  const output = printsEvents ? events : await create('raw-events.jsonl');
  const errors = await create('stderr.log');
  const logs = opened.move();
  return { events, output, errors, close: () => logs.disposeAsync() };
}

/** Takes what the agent reports, as an object or as it was printed: it is a sign of life as well. */
export function takeEvent({ handle, agent }: Run, event: TranscriptEvent | string): void {
  const { transcript } = handle;
  const time = new Date().toISOString();
  const outcome =
    typeof event === 'string' ? transcript.push(event, time) : transcript.take(event, time);
  if (outcome !== 'unreadable') handle.recoveringFromSleep = null;
  if (outcome === 'taken') handle.lastEventAt = time;
  if (transcript.reconnectExhausted && !handle.reconnectExhausted) {
    handle.reconnectExhausted = true;
    agent.terminate();
  }
}
