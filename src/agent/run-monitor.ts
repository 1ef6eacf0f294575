import { readNumber } from '#base/read-number';
import type { Environment } from '#config/user-paths';
import type { MemoryGuard } from '#core/memory-guard';
import type { ProcessTree } from '#core/process-tree';
import type { AgentHandle } from './agent-run.ts';

export interface RunMonitorOptions {
  readonly agent: AgentHandle;
  readonly pollMs: number;
  /** Of work. */
  readonly timeoutMinutes?: number | null;
  /** How long a model may stay silent after a wake; 0 for as long as it likes. */
  readonly wakeRecoveryMs: number;
  /** How long the caller has waited between its own attempts so far. */
  readonly getBackoffSuspendedMs?: () => number;
  /** Whether the host itself is at work for the run. */
  readonly isBusy?: (() => boolean) | null;
  /** Hears how long the computer slept, whenever the model has to give a sign of life after it. */
  readonly onWakeSleepDuration?: (sleepDurationMs: number) => void;
  readonly tree?: ProcessTree | null;
  readonly guard?: MemoryGuard | null;
  readonly saveLive: () => Promise<void>;
  readonly onIoError?: (error: unknown) => void;
  readonly terminate: () => void;
}

/**
 * Holds a run to its limits of time and memory, and to a sign of life after the computer slept. What
 * it exceeds is noted on the handle; ending the run is up to `terminate`. Returns what stops it all.
 */
export function startRunMonitor(options: RunMonitorOptions): () => void {
  const { agent, tree, guard, saveLive, onIoError, terminate } = options;
  let hasStopped = false;
  let isWatching = false;
  let written = tree?.observed;

  const watch = async (tree: ProcessTree) => {
    const alive = await tree.refresh({ maxAgeMs: 900 }); // one table serves all runs
    if (hasStopped) return;
    agent.processAudit = tree.receipt();
    if (guard && !agent.exceeded) {
      const verdict = await guard.observe(tree.usage(alive));
      if (hasStopped) return;
      if (verdict) {
        agent.exceeded = verdict;
        terminate();
      }
    }
    if (tree.observed === written) return;
    written = tree.observed;
    await saveLive().catch((error) => {
      if (hasStopped) return;
      onIoError?.(error);
      terminate();
    });
  };

  const timer = setInterval(() => {
    if (isOverdue(options)) return terminate();
    if (!tree || isWatching) return;
    isWatching = true;
    watch(tree).finally(() => {
      isWatching = false;
    });
  }, options.pollMs);
  timer.unref();
  return () => {
    hasStopped = true;
    clearInterval(timer);
  };
}

/** Whether the run has just exceeded its time, or that for a sign of life. */
function isOverdue({
  agent,
  timeoutMinutes,
  wakeRecoveryMs,
  getBackoffSuspendedMs = () => 0,
  isBusy,
  onWakeSleepDuration,
}: RunMonitorOptions): boolean {
  const { now, isSuspended, resumed, ...clock } = agent.runClock.tick();
  const backoffMs = getBackoffSuspendedMs();
  agent.suspendedMs = clock.suspendedMs + backoffMs;

  const activeMinutes = (clock.activeElapsedMs - backoffMs) / 60_000;
  if (timeoutMinutes && !agent.timedOut && activeMinutes >= timeoutMinutes) {
    agent.timedOut = true;
    return true;
  }

  const { recoveringFromSleep } = agent;
  if (agent.transcript.hasRunningTool() || isBusy?.()) {
    agent.recoveringFromSleep = null; // a tool may be silent for hours
  } else if (resumed) {
    const { resumedAt, sleepDurationMs } = resumed;
    onWakeSleepDuration?.(sleepDurationMs);
    agent.recoveringFromSleep = { resumedAt: new Date(resumedAt).toISOString(), sleepDurationMs };
  } else if (recoveringFromSleep && wakeRecoveryMs && !isSuspended && !agent.wakeRecoveryTimedOut) {
    if (now - Date.parse(recoveringFromSleep.resumedAt) < wakeRecoveryMs) return false;
    agent.wakeRecoveryTimedOut = true;
    agent.recoveringFromSleep = null;
    return true;
  }
  return false;
}

export function readMonitorSettings(environment: Environment) {
  const pollMs = Math.max(20, readNumber(environment.SYLVENT_PROCESS_POLL_MS) || 500);
  const jumpMs = readNumber(environment.SYLVENT_SLEEP_JUMP_MS) || 15_000;
  const recoveryMs = readNumber(environment.SYLVENT_WAKE_RECOVERY_TIMEOUT_MS) ?? -1;
  return {
    pollMs,
    /** For the run's clock: so long a gap between two polls was a sleep. */
    jumpThresholdMs: Math.max(16 * pollMs, jumpMs),
    wakeRecoveryMs: recoveryMs >= 0 ? recoveryMs : 90_000,
  };
}

/** What the user reads when the model was not heard of again after a sleep. */
export function wakeRecoveryErrorText(sleepDurationMs = 0): string {
  const minutes = Math.round(sleepDurationMs / 60_000);
  const sleep = sleepDurationMs >= 60_000 ? `（期间休眠约 ${minutes} 分钟）` : '';
  return `电脑从休眠唤醒后，模型连接未能恢复${sleep}。已完成的操作已保留，请重试。`;
}
