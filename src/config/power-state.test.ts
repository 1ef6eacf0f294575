import { describe, expect, test } from 'vitest';
import { createPowerTracker, createRunClock, type PowerEvent } from './power-state.ts';

describe('the sleep of the computer', () => {
  test.each([
    [800, [{ suspendedAt: 1000, resumedAt: 9000, durationMs: 8000 }]],
    [1200, [{ suspendedAt: 5200, resumedAt: 9000, durationMs: 3800 }]],
  ])('after a wake of %i ms', (awake, [last]) => {
    const power = createPowerTracker();
    power.suspend(1000);
    power.suspend(2000); // already asleep
    power.resume(4000);
    power.suspend(4000 + awake);
    expect(power.resume(9000)).toEqual(last);
    expect(power.resume(9500)).toBeNull();
    expect(power.suspendedBetween(0, 10_000)).toBe(awake === 800 ? 8000 : 6800);
  });

  test('counts once where a gap in the clock covers what was reported of it', () => {
    const power = createPowerTracker();
    for (const start of [10_000, 30_000]) {
      power.suspend(start);
      power.resume(start + 10_000);
    }
    power.observeWallJump(0, 60_000);
    expect(power.suspendedBetween(0, 60_000)).toBe(60_000);
  });

  test('everybody hears of it, also after one who fails', () => {
    const power = createPowerTracker();
    const events: PowerEvent[] = [];
    power.subscribe(() => {
      throw new Error('no');
    });
    const unsubscribe = power.subscribe((event) => events.push(event));
    power.suspend(1000);
    power.resume(4000);
    unsubscribe();
    power.suspend(8000);
    expect(events).toEqual([
      { type: 'suspend', at: 1000 },
      { type: 'resume', suspendedAt: 1000, resumedAt: 4000, durationMs: 3000 },
    ]);
  });
});

describe('the clock of a run', () => {
  test('does not count a sleep, of which it tells once', () => {
    const power = createPowerTracker();
    power.suspend(0);
    const clock = createRunClock(1000, { power });
    expect(clock.tick(2000)).toMatchObject({ isSuspended: true, activeElapsedMs: 0 });
    power.resume(41_000);
    const wake = { resumedAt: 41_000, sleepDurationMs: 40_000 };
    expect(clock.tick(41_500)).toEqual({
      now: 41_500,
      isSuspended: false,
      resumed: wake,
      lastResumedAt: 41_000,
      lastSleepDurationMs: 40_000,
      suspendedMs: 40_000,
      activeElapsedMs: 500,
    });
    expect(clock.tick(42_000)).toMatchObject({ resumed: null, lastResumedAt: 41_000 });
    expect(clock.suspendedBetween(0, 11_000)).toBe(10_000);
  });

  test.each([
    [14_999, 0],
    [15_000, 15_000],
  ])('after a gap of %i ms takes %i ms for sleep', (gap, slept) => {
    const power = createPowerTracker();
    const clocks = [createRunClock(0, { power }), createRunClock(0, { power })];
    const ticks = clocks.map((clock) => clock.tick(gap));
    expect(ticks.map(({ suspendedMs }) => suspendedMs)).toEqual([slept, slept]);
    expect(ticks.map(({ resumed }) => resumed !== null)).toEqual([slept > 0, slept > 0]);
    expect(clocks.map((clock) => clock.tick(gap + 500).resumed)).toEqual([null, null]);
  });
});
