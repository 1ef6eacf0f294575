/*
 * Checks the limit that the guard derives, the verdict it gives and the peaks it keeps. Available
 * memory comes from an environment variable and time from a variable of the test, so neither the
 * computer's load nor the real clock decides the outcome.
 */
import { describe, expect, test } from 'vitest';
import { MemoryGuard } from './memory-guard.ts';

const GiB = 1024 ** 3;
const available = (gb: number) => ({ SYLVENT_MEMORY_AVAILABLE_MB: String(gb * 1024) });

describe('how much memory a run may take', () => {
  const line = '安全线 16 GB（启动时本机可用 20 GB 的八成）';
  // The line is 80% of what is free: 16 of 20, 32 of 40. An estimate of 8 allows 8 × 3 + 1 = 25,
  // which counts only where it is below the line.
  test.each([
    [20, null, 16, line],
    [20, 8, 16, `${line}；预估 8 GB`],
    [
      40,
      8,
      25,
      '上限 25 GB（预估 8 GB 的 3 倍加 1 GB 给 Agent 自身；安全线 32 GB（启动时本机可用 40 GB 的八成））',
    ],
  ])('of %i GB, when it is expected to need %s', async (free, estimateGb, limit, text) => {
    const guard = await MemoryGuard.create({ environment: available(free), estimateGb });
    expect(guard.limit).toBe(limit * GiB);
    expect(guard.describeLimit()).toBe(text);
  });
});

test('a run that takes too much is ended for good, and its peaks are kept', async () => {
  let now = Date.parse('2026-01-01T00:00:00Z');
  const guard = await MemoryGuard.create({ environment: available(10), now: () => now });
  guard.setEstimate(1);
  // An unusable estimate leaves the earlier one in force, so the limit stays 1 × 3 + 1 = 4 GB.
  guard.setEstimate(Number.NaN);
  // Exactly 4 GB is still within the limit.
  expect(await guard.observe({ memoryBytes: 4 * GiB, cpuPercent: 250.4 })).toBeNull();
  now += 1000;
  const exceeded = {
    reason:
      '实验进程树内存达到 4.26 GB，超过上限 4 GB（预估 1 GB 的 3 倍加 1 GB 给 Agent 自身；安全线 8 GB（启动时本机可用 10 GB 的八成）），宿主结束了整个进程组。',
    memoryGb: 4.26,
    limitGb: 4,
    at: '2026-01-01T00:00:01.000Z',
  };
  expect(await guard.observe({ memoryBytes: 4.256 * GiB, cpuPercent: 10 })).toEqual(exceeded);
  now += 1000;
  // After the verdict no usage is recorded, so neither 5 GB nor 999 percent reaches the report.
  expect(await guard.observe({ memoryBytes: 5 * GiB, cpuPercent: 999 })).toEqual(exceeded);
  expect(guard.report()).toEqual({
    peakMemoryGb: 4.26,
    peakCpuCores: 2.5,
    peakAt: exceeded.at,
    availableAtStartGb: 10,
    safetyLineGb: 8,
    limitGb: 4,
    exceeded,
  });
});

test('a large run is ended when the computer runs out of memory; a small one is not', async () => {
  let now = 0;
  const environment = available(10);
  const guard = await MemoryGuard.create({ environment, now: () => now });
  const observe = (gb: number) => guard.observe({ memoryBytes: gb * GiB, cpuPercent: 0 });
  expect(await observe(1)).toBeNull();
  // The guard holds this same object, so its next look finds 0.5 GB.
  Object.assign(environment, available(0.5));
  now = 4999; // it looked a moment ago
  expect(await observe(1)).toBeNull();
  now = 5000;
  // A run below 1 GB returns before the look is noted, so the next call at the same instant still
  // looks.
  expect(await observe(0.9)).toBeNull();
  expect(await observe(1)).toMatchObject({
    reason: expect.stringMatching(
      /^本机可用内存降到 0\.5 GB，低于保留的 [\d.]+ GB，此时实验进程树占 1 GB，宿主结束了整个进程组。$/,
    ),
  });
});
