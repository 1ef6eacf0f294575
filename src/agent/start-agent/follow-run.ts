/*
 * Waits for the process of a run to end, closes what the run held open and puts its result
 * together. A failure while the dialogue is ended or the logs are closed is collected and not
 * thrown, so the later steps still run. The first one found, with that of the process in front,
 * goes to describeOutcome.
 */
import type { AgentRunResult } from '#agent/agent-run';
import { type FollowOptions, followProcess } from './follow-process.ts';
import { describeOutcome } from './outcome.ts';
import type { Run } from './run.ts';

/** Accompanies a run of Codex to its result, which tells what failed as well. */
export async function followRun(run: Run, options: FollowOptions): Promise<AgentRunResult> {
  const { handle, logs } = run;
  const { dialogue, guard, timeoutMinutes, saveLive } = options;
  const { end, problem } = await followProcess(run, options);
  const problems = [problem];
  const note = (late: unknown) => void problems.push(late);
  // `note` returns undefined, so a dialogue that fails to end leaves no summary, and the result
  // gets an empty one.
  const summary = await dialogue.end().catch(note);
  await logs.close().catch(note);
  await saveLive().catch(() => {}); // nobody is left whom one would have to find

  handle.recoveringFromSleep = null;
  // The total is read from the clock before the clock is disposed of.
  handle.suspendedMs = handle.runClock.tick().suspendedMs;
  handle.runClock.dispose();
  return {
    ...end,
    summary: summary ?? '',
    ...describeOutcome(run, { end, problem: problems.find(Boolean), timeoutMinutes }),
    ...(guard && { resources: process.platform === 'win32' ? unwatched : guard.report() }),
    startedAt: handle.startedAt,
    finishedAt: new Date().toISOString(),
    ...(handle.suspendedMs > 0 && { suspendedMs: handle.suspendedMs }),
    usage: handle.transcript.usage,
  };
}

const unwatched = {
  note: 'Windows 上不做运行中的进程观察，没有运行时内存兜底，也没有实测峰值。',
};
