/*
 * Checks which reason wins when several are there at once. Each row puts its flags on a run that
 * would otherwise have completed, and names the status and the error that describeOutcome must
 * give.
 */
import { expect, test } from 'vitest';
import type { AgentHandle } from '#agent/agent-run';
import { Transcript } from '#agent/transcript/transcript';
import { createRunClock } from '#config/power-state';
import type { AgentProcess } from './agent-process.ts';
import { describeOutcome } from './outcome.ts';
import type { RunLogs } from './run.ts';

const cancelled = true;
const exceeded = { reason: 'Too much memory', memoryGb: 2, limitGb: 1, at: '' };
const problem = new Error('The disk is full');
const survivorsText = '部分子进程未能停止，现场保留，请查看进程记录。';
const wakeText = '电脑从休眠唤醒后，模型连接未能恢复。已完成的操作已保留，请重试。';

test.each<[string, Partial<AgentHandle> & { problem?: Error }, string, string | null]>([
  ['did its work', {}, 'completed', null],
  ['was cancelled when its time was over', { cancelled, timedOut: true }, 'cancelled', null],
  ['was cancelled with its memory used up', { cancelled, exceeded }, 'failed', exceeded.reason],
  ['was cancelled when the host failed', { cancelled, problem }, 'cancelled', problem.message],
  ['was silent after a sleep', { wakeRecoveryTimedOut: true }, 'failed', wakeText],
  [
    'left processes that would not end',
    { cancelled, processAudit: { observed: [], survivors: [5] } },
    'failed',
    survivorsText,
  ],
])('a run that %s', (_, { problem, ...flags }, status, error) => {
  const transcript = new Transcript();
  transcript.turnCompleted = true;
  // The cast covers what the handle lacks. Flags that a row leaves out are undefined and count as
  // not set.
  const handle = { transcript, runClock: createRunClock(Date.now()), ...flags } as AgentHandle;
  // `isLeaving` makes the end count as orderly although the exit code below is null; without it
  // the first row would come out as 'failed'.
  const run = { handle, agent: { isLeaving: true } as AgentProcess, logs: {} as RunLogs };
  const end = { exitCode: null, signal: 'SIGTERM' } as const;
  expect(describeOutcome(run, { end, problem })).toEqual({ status, error });
});
