/*
 * Checks that the record of a run can be read back from its folder, and that survivingProcess
 * tells the run's process from another with the same id. The second part takes the test's own
 * process as the survivor: its row in the process table gives the true start, and the cases move
 * the run's start or the identity away from it.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type ProcessRow, processTable } from '#core/process-tree';
import { readLive, survivingProcess, writeLive } from './live-file.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'live-file-'));
});
afterAll(() => rm(folder, { recursive: true }));

test('a run is found again by its folder, unless its file is missing or damaged', async () => {
  const record = { pid: 5, startedAt: new Date().toISOString(), processAudit: null };
  expect(await readLive(folder)).toBeNull();
  await writeLive(folder, record);
  expect(await readLive(folder)).toEqual(record);
  await writeFile(join(folder, 'live.json'), '{"pid":');
  expect(await readLive(folder)).toBeNull();
});

interface Found {
  readonly isObserved?: boolean;
  readonly identity?: string;
  readonly hoursBefore?: number;
}

describe('after the host was killed, the process of a run', () => {
  const { pid } = process;
  let row: ProcessRow;
  // The row is not there yet when the table of cases is built, so its identity is only read as a
  // default inside the test.
  beforeAll(async () => {
    row = (await processTable()).get(pid) as ProcessRow;
  });
  const longAgo = 'Thu Jan  1 00:00:00 2026';

  test.each<[string, Found, number | null]>([
    ['is found', { isObserved: true }, pid],
    ['is not the one that has its id now', { isObserved: true, identity: longAgo }, null],
    ['is found where only its id is known', {}, pid],
    ['is not one that started long after the run', { hoursBefore: 1 }, null],
    ['is gone when the computer was started anew', { isObserved: true, hoursBefore: 1e5 }, null],
  ])('%s', async (_, { isObserved = false, identity = row.identity, hoursBefore = 0 }, found) => {
    // One hour is far more than the tolerated minute, and 1e5 hours, some eleven years, put the
    // start before the last boot.
    const start = Date.parse(`${row.identity} UTC`) - hoursBefore * 3_600_000;
    // With an empty `observed` the process is judged by `pid` and `startedAt`. With a member in
    // it, that member's identity decides, and `startedAt` is only held against the boot time.
    const record = {
      pid,
      startedAt: new Date(start).toISOString(),
      processAudit: { observed: isObserved ? [{ ...row, identity }] : [] },
    };
    expect(await survivingProcess(record)).toBe(found);
  });
});
