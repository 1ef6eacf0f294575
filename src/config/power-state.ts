/** All times are milliseconds of the wall clock. */
export interface SleepInterval {
  readonly suspendedAt: number;
  readonly resumedAt: number;
  readonly durationMs: number;
}

export type PowerEvent =
  | { readonly type: 'suspend'; readonly at: number }
  /** `inferred` from a jump of the clock: nobody reported the sleep. */
  | (SleepInterval & { readonly type: 'resume'; readonly inferred?: boolean });

type PowerListener = (event: PowerEvent) => void;

export type PowerTracker = ReturnType<typeof createPowerTracker>;

const keptIntervals = 128;
const sameSleepMs = 1000;
const defaultJumpMs = 15_000;

/** Knows when the computer slept, so that nobody takes that time for work. */
export function createPowerTracker() {
  let suspendedSince: number | null = null;
  let intervals: readonly SleepInterval[] = [];
  const listeners = new Set<PowerListener>();

  const notify = (event: PowerEvent) => {
    for (const listener of listeners) {
      try {
        listener(event);
      } catch {
        // the others are to hear of it all the same
      }
    }
  };

  /** A computer that wakes for a moment only has slept once. */
  const record = (start: number, end: number, { inferred = false } = {}) => {
    if (end <= start) return null;
    const same = intervals.filter(
      (sleep) => start <= sleep.resumedAt + sameSleepMs && end >= sleep.suspendedAt,
    );
    const suspendedAt = Math.min(start, ...same.map((sleep) => sleep.suspendedAt));
    const resumedAt = Math.max(end, ...same.map((sleep) => sleep.resumedAt));
    const interval = { suspendedAt, resumedAt, durationMs: resumedAt - suspendedAt };
    const others = intervals.filter((sleep) => !same.includes(sleep));
    intervals = [...others, interval].slice(-keptIntervals);
    notify({ type: 'resume', ...interval, ...(inferred && { inferred }) });
    return interval;
  };

  /** How long the computer slept within a span; a sleep that still lasts counts up to its end. */
  const suspendedBetween = (start: number, end: number): number => {
    const current =
      suspendedSince === null ? [] : [{ suspendedAt: suspendedSince, resumedAt: end }];
    return [...intervals, ...current]
      .map((sleep) => Math.min(end, sleep.resumedAt) - Math.max(start, sleep.suspendedAt))
      .reduce((sum, overlap) => sum + Math.max(0, overlap), 0);
  };

  return {
    get isSuspended(): boolean {
      return suspendedSince !== null;
    },
    get suspendedSince(): number | null {
      return suspendedSince;
    },
    suspend(now = Date.now()): void {
      if (suspendedSince !== null) return;
      suspendedSince = now;
      notify({ type: 'suspend', at: now });
    },
    resume(now = Date.now()): SleepInterval | null {
      const start = suspendedSince ?? now;
      suspendedSince = null;
      return record(start, now);
    },
    /** Finds a sleep that nobody reported by the time since somebody looked last. */
    observeWallJump(previousTickAt: number, now: number, thresholdMs = defaultJumpMs): void {
      if (suspendedSince !== null) return;
      const unexplained = now - previousTickAt - suspendedBetween(previousTickAt, now);
      if (unexplained >= thresholdMs) record(previousTickAt, now, { inferred: true });
    },
    suspendedBetween,
    /** Returns what ends it. */
    subscribe(listener: PowerListener): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** The one that the desktop tells when the computer goes to sleep and wakes. */
export const hostPower = createPowerTracker();

export interface RunClockOptions {
  readonly power?: PowerTracker;
  readonly jumpThresholdMs?: number;
}

/** Measures how long a run has been at work. */
export function createRunClock(
  startedAt: number,
  { power = hostPower, jumpThresholdMs = defaultJumpMs }: RunClockOptions = {},
) {
  let lastTickAt = startedAt;
  let lastWake: { readonly resumedAt: number; readonly sleepDurationMs: number } | null = null;
  let isNews = false;

  const dispose = power.subscribe((event) => {
    if (event.type !== 'resume' || event.resumedAt <= startedAt) return;
    const { suspendedAt, resumedAt } = event;
    lastWake = { resumedAt, sleepDurationMs: resumedAt - Math.max(suspendedAt, startedAt) };
    isNews = true;
  });
  const suspendedBetween = (from: number, to: number) =>
    power.suspendedBetween(Math.max(from, startedAt), to);

  return {
    tick(now = Date.now()) {
      power.observeWallJump(lastTickAt, now, jumpThresholdMs);
      lastTickAt = now;
      const resumed = isNews ? lastWake : null;
      isNews = false;
      const suspendedMs = suspendedBetween(startedAt, now);
      return {
        now,
        isSuspended: power.isSuspended,
        /** A wake since the last tick. */
        resumed,
        lastResumedAt: lastWake?.resumedAt ?? null,
        lastSleepDurationMs: lastWake?.sleepDurationMs ?? 0,
        suspendedMs,
        activeElapsedMs: Math.max(0, now - startedAt - suspendedMs),
      };
    },
    suspendedBetween,
    dispose,
  };
}

export type RunClock = ReturnType<typeof createRunClock>;
