/*
 * Drives the error log with a clock set by hand and checks both the entries it returns and the
 * files it leaves.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createErrorLog } from './error-log.ts';
import { Home } from './fixture.ts';

const day = 24 * 60 * 60 * 1000;

let home: Home;
beforeEach(async () => {
  home = await Home.create();
});
afterEach(() => home.remove());

test('errors are kept for a week, the newest shown first, and no secret with them', async () => {
  let time = Date.parse('2026-03-01T10:00:00Z');
  const log = createErrorLog({
    directory: home.path('logs'),
    now: () => time,
    home: '/home/ada',
    user: 'ada',
  });
  expect(await log.recent()).toEqual([]);
  // Nothing is awaited, yet each entry gets its own day, 1 to 8 March, because the clock is read
  // at the call and only the writing is queued.
  for (let count = 1; count <= 8; count++, time += day) {
    log.record({ message: `error ${count}` });
  }
  time -= day;
  // The stage has 112 + 15 = 127 characters, over the limit of 120. Cutting first would leave
  // /home/ad, which no longer matches the home folder; redacted first, it has 119 and fits.
  log.record({
    source: 'page',
    stage: `${'GET '.repeat(28)}/home/ada/notes`,
    kind: 'TypeError',
    status: 500,
    code: 'E_STATE',
    message: 'password=hunter2',
  });
  // Reading waits in the same queue, behind all nine writes.
  expect(await log.recent(3)).toEqual([
    {
      time: '2026-03-08T10:00:00.000Z',
      source: 'page',
      stage: `${'GET '.repeat(28)}~/notes`,
      kind: 'TypeError',
      status: 500,
      code: 'E_STATE',
      message: 'password=<redacted>',
    },
    { time: '2026-03-08T10:00:00.000Z', source: 'host', message: 'error 8' },
    { time: '2026-03-07T10:00:00.000Z', source: 'host', message: 'error 7' },
  ]);
  const files = (await home.list()).filter((name) => name.endsWith('.jsonl'));
  expect(files).toHaveLength(7);
  expect(files[0]).toBe('logs/errors-2026-03-02.jsonl');
});

test('a log that was cut off or cannot be written fails nobody', async () => {
  const now = () => Date.parse('2026-03-01T10:00:00Z');
  const log = createErrorLog({ directory: home.path('logs'), now });
  await home.write('logs/errors-2026-02-28.jsonl', '{"message":"whole"}\n{"mess');
  await home.write('logs/errors-notes.jsonl', 'mine');
  expect(await log.recent()).toEqual([{ message: 'whole' }]);
  // A file where a folder is needed makes the write fail, and the promise must still resolve.
  await home.write('file', '');
  await createErrorLog({ directory: home.path('file/logs') }).record({ message: 'lost' });
});
