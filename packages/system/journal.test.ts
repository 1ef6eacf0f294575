/*
 * Takes a journal in a temporary folder through a torn write, a reopening and a replacement.
 */
import { appendFile, mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Journal } from './journal.ts';

test('a journal keeps what was whole when the program was killed, and grows from there', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'journal-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  // `state` does not exist yet: reading gives an empty list, and the first append must make the
  // folder.
  const file = join(folder, 'state/days.jsonl');
  const journal = new Journal<string>(file);
  expect(await journal.read()).toEqual([]);
  await journal.append(['一\n', '二']);
  // A line without its end; the next read cuts it off, so `四` starts a line of its own.
  await appendFile(file, '"三');
  expect(await journal.read()).toEqual(['一\n', '二']);
  await journal.append(['四']);
  expect(await new Journal(file).read()).toEqual(['一\n', '二', '四']);
  await journal.replace(['五']);
  expect(await readFile(file, 'utf8')).toBe('"五"\n');
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});
