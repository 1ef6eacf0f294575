import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createPowerTracker, createRunClock } from '#config/power-state';
import { MemoryGuard } from '#core/memory-guard';
import { ProcessTree } from '#core/process-tree';
import type { AgentHandle } from './agent-run.ts';
import {
  type RunMonitorOptions,
  readMonitorSettings,
  startRunMonitor,
  wakeRecoveryErrorText,
} from './run-monitor.ts';
import { Transcript } from './transcript/transcript.ts';

const minute = 60_000;

/** A run that has just begun, and its monitor. */
function watchRun(options: Partial<RunMonitorOptions> = {}) {
  const power = createPowerTracker();
  const agent = {
    transcript: new Transcript(),
    runClock: createRunClock(Date.now(), { power }),
    recoveringFromSleep: null,
  } as Partial<AgentHandle> as AgentHandle;
  const calls = { terminate: vi.fn(), saveLive: vi.fn(async () => {}), onIoError: vi.fn() };
  const stop = startRunMonitor({ agent, ...calls, ...readMonitorSettings({}), ...options });
  return { power, agent, ...calls, stop };
}

describe('a run', () => {
  beforeEach(() => void vi.useFakeTimers({ now: 0 }));
  afterEach(() => void vi.useRealTimers());

  type Step = (run: ReturnType<typeof watchRun>) => unknown;
  const works = (minutes: number) => () => vi.advanceTimersByTime(minutes * minute);
  const sleeps =
    (minutes: number): Step =>
    ({ power }) => {
      power.suspend();
      vi.setSystemTime(Date.now() + minutes * minute);
      power.resume();
    };
  const dozes: Step = ({ power }) => power.suspend();
  const isHeard: Step = ({ agent }) => {
    agent.recoveringFromSleep = null;
  };
  const command = (type: 'item.started' | 'item.completed', status: string): Step => {
    const item = { id: '1', type: 'command_execution', command: 'make', status };
    return ({ agent }) => agent.transcript.take({ type, item });
  };
  const starts = command('item.started', 'in_progress');
  const ends = command('item.completed', 'completed');
  const limit = { timeoutMinutes: 30, wakeRecoveryMs: 0 };
  const retries = { ...limit, getBackoffSuspendedMs: () => 5 * minute };

  test.each<[string, Partial<RunMonitorOptions>, Step[], object]>([
    ['has its time for work', limit, [works(20), sleeps(10), works(9.9)], {}],
    ['ends after it', limit, [works(20), sleeps(10), works(10)], { timedOut: true }],
    ['has it without the pauses between attempts', retries, [works(34.9)], {}],
    ['ends after it as well', retries, [works(35)], { timedOut: true }],
    ['may be silent for long', {}, [works(600)], {}],
    ['not after a wake', {}, [sleeps(30), works(1.6)], { wakeRecoveryTimedOut: true }],
    ['unless it may', { wakeRecoveryMs: 0 }, [sleeps(30), works(600)], {}],
    ['goes on when it is heard of', {}, [sleeps(30), works(1), isHeard, works(600)], {}],
    ['goes on when a command ran', {}, [starts, sleeps(30), works(1), ends, works(600)], {}],
    ['goes on while the host is at work', { isBusy: () => true }, [sleeps(30), works(600)], {}],
    ['goes on while the computer sleeps again', {}, [sleeps(30), works(1), dozes, works(9)], {}],
  ])('%s', (_, options, steps, expected) => {
    const run = watchRun(options);
    for (const step of steps) step(run);
    const { timedOut, wakeRecoveryTimedOut } = run.agent;
    expect({ timedOut, wakeRecoveryTimedOut }).toEqual(expected);
    expect(run.terminate).toHaveBeenCalledTimes(Object.keys(expected).length);
    run.stop();
    expect(vi.getTimerCount()).toBe(0);
  });

  test('tells how long the computer slept, and how much of its time was none', () => {
    const onWakeSleepDuration = vi.fn();
    const { agent, power } = watchRun({ onWakeSleepDuration });
    sleeps(30)({ agent, power } as ReturnType<typeof watchRun>);
    vi.advanceTimersByTime(500);
    expect(onWakeSleepDuration).toHaveBeenCalledExactlyOnceWith(30 * minute);
    expect(agent).toMatchObject({
      suspendedMs: 30 * minute,
      recoveringFromSleep: { resumedAt: '1970-01-01T00:30:00.000Z', sleepDurationMs: 30 * minute },
    });
  });
});

describe('the processes of a run', () => {
  let tree: ProcessTree;
  let startAnother: () => void;

  beforeEach(() => {
    const child = spawn('sh', ['-c', 'read -r _; sleep 100 & wait'], { detached: true });
    startAnother = () => child.stdin.end('\n');
    tree = new ProcessTree(child.pid as number);
  });
  afterEach(() => tree.drain());

  test('are written down whenever there are new ones', async () => {
    const { agent, saveLive, terminate, stop } = watchRun({ tree, pollMs: 20 });
    for (const count of [1, 2]) {
      await expect.poll(() => saveLive.mock.calls.length, { timeout: 10_000 }).toBe(count);
      expect(agent.processAudit?.observed).toHaveLength(count);
      await sleep(1000);
      startAnother();
    }
    expect(saveLive).toHaveBeenCalledTimes(2);
    expect(terminate).not.toHaveBeenCalled();
    stop();
  });

  test('end when they cannot be written down', async () => {
    const full = new Error('no space left');
    const saveLive = () => Promise.reject(full);
    const { onIoError, terminate, stop } = watchRun({ tree, saveLive, pollMs: 20 });
    await expect.poll(() => terminate.mock.calls.length, { timeout: 10_000 }).toBe(1);
    expect(onIoError).toHaveBeenCalledWith(full);
    stop();
  });

  test('end once when they take too much memory', async () => {
    const guard = await MemoryGuard.create({ environment: { SYLVENT_MEMORY_AVAILABLE_MB: '1' } });
    const { agent, terminate, stop } = watchRun({ tree, guard, pollMs: 20 });
    await expect.poll(() => agent.exceeded, { timeout: 10_000 }).toBeDefined();
    await sleep(1000);
    expect(terminate).toHaveBeenCalledOnce();
    stop();
  });

  test("are nobody's business any more once the monitor has stopped", async () => {
    const { agent, saveLive, stop } = watchRun({ tree, pollMs: 20 });
    const refresh = tree.refresh.bind(tree);
    const looks: Promise<unknown>[] = [];
    tree.refresh = () => {
      stop();
      const look = refresh();
      looks.push(look);
      return look;
    };
    await expect.poll(() => looks).toHaveLength(1);
    await looks[0];
    await sleep(50);
    expect(agent.processAudit).toBeUndefined();
    expect(saveLive).not.toHaveBeenCalled();
  });
});

test.each([
  [{}, { pollMs: 500, jumpThresholdMs: 15_000, wakeRecoveryMs: 90_000 }],
  [
    { SYLVENT_PROCESS_POLL_MS: '5', SYLVENT_WAKE_RECOVERY_TIMEOUT_MS: '0' },
    { pollMs: 20, jumpThresholdMs: 15_000, wakeRecoveryMs: 0 },
  ],
  [
    { SYLVENT_PROCESS_POLL_MS: '2000', SYLVENT_WAKE_RECOVERY_TIMEOUT_MS: '-5' },
    { pollMs: 2000, jumpThresholdMs: 32_000, wakeRecoveryMs: 90_000 },
  ],
  [
    { SYLVENT_PROCESS_POLL_MS: 'often', SYLVENT_SLEEP_JUMP_MS: '60000' },
    { pollMs: 500, jumpThresholdMs: 60_000, wakeRecoveryMs: 90_000 },
  ],
])('a monitor set by %j', (environment, expected) => {
  expect(readMonitorSettings(environment)).toEqual(expected);
});

test.each([
  [40_000, '电脑从休眠唤醒后，模型连接未能恢复。已完成的操作已保留，请重试。'],
  [90_000, '电脑从休眠唤醒后，模型连接未能恢复（期间休眠约 2 分钟）。已完成的操作已保留，请重试。'],
])('what is said after a sleep of %i ms', (slept, text) => {
  expect(wakeRecoveryErrorText(slept)).toBe(text);
});
