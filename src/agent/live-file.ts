import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isObject } from '#base/is-object';
import { createKeyedQueue } from '#base/keyed-queue';
import { processTable } from '#core/process-tree';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { isAlive, thisProcess } from '#system/process-identity';
import { runProgram } from '#system/run-program';
import { writeAtomic } from '#system/write-file';
import type { AgentHandle } from './agent-run.ts';

/** Which processes a run consists of: a host that finds the file later can tell whether any lives. */
export type LiveRecord = Pick<AgentHandle, 'pid' | 'startedAt' | 'processAudit'>;

const fileName = 'live.json';
const toleranceMs = 60_000;
const inTurn = createKeyedQueue();

/** What is asked for later also stands in the file later. */
export function writeLive(directory: string, run: LiveRecord): Promise<void> {
  return inTurn(directory, () => {
    const { pid, startedAt, processAudit } = run;
    const text = JSON.stringify({ pid, startedAt, processAudit });
    return writeAtomic(join(directory, fileName), text, 0o600);
  });
}

/** Null when the folder has none that can be read. */
export async function readLive(directory: string): Promise<LiveRecord | null> {
  const text = await readFile(join(directory, fileName), 'utf8').catch(nothingIfMissing);
  try {
    const record: unknown = JSON.parse(text ?? 'null');
    return isObject(record) ? (record as unknown as LiveRecord) : null;
  } catch {
    return null; // the computer went down while it was written
  }
}

/** The id of a process of the run that still lives; one that was given an old id is another. */
export async function survivingProcess({
  pid,
  startedAt,
  processAudit,
}: LiveRecord): Promise<number | null> {
  const runStart = Date.parse(startedAt);
  if (runStart < thisProcess().boot * 1000 - toleranceMs) return null; // nothing outlives a restart
  const observed = processAudit?.observed.map((member) => ({
    pid: member.pid,
    start: Date.parse(`${member.identity} UTC`),
  }));
  const known = observed?.length ? observed : [{ pid: pid ?? 0, start: runStart }];
  for (const { pid, start } of known) {
    const isAnother = !isAlive(pid) || Math.abs((await readStart(pid)) - start) > toleranceMs;
    if (!isAnother) return pid;
  }
  return null;
}

/**
 * When a process started, in milliseconds: never, if it is over and only waits to be collected. Not
 * a number where the system does not tell, and then the process counts as the run's.
 */
async function readStart(pid: number): Promise<number> {
  try {
    if (process.platform !== 'win32') {
      const row = (await processTable({ maxAgeMs: 1000 })).get(pid);
      return row ? Date.parse(`${row.identity} UTC`) : Number.POSITIVE_INFINITY;
    }
    const command = `(Get-Process -Id ${pid}).StartTime.ToUniversalTime().ToString('o')`;
    const output = await runProgram('powershell', ['-NoProfile', '-Command', command]);
    return Date.parse(output.toString().trim());
  } catch {
    return Number.NaN;
  }
}
