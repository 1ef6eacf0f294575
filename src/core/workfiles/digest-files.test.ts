/*
 * Runs the same two tests through both ways in which `digestFiles` works: in the calling thread
 * and in worker threads. The files are written once, since the tests only read them.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { sha256 } from '#system/digest';
import { digestFiles } from './digest-files.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'digest-files-'));
  await writeFile(join(folder, 'a'), 'a');
  // Larger than the 1 MiB buffer of a digesting thread, so it takes several reads.
  await writeFile(join(folder, 'large'), 'b'.repeat(3_000_000));
});
afterAll(() => rm(folder, { recursive: true }));

// Repeated 700 times, the pairs make 1400 files, well over the 500 from which threads take over.
describe.each([
  ['a few files', 1],
  ['so many files that threads of their own read them', 700],
])('%s', (_, times) => {
  const repeat = <T>(items: T[]) => Array.from({ length: times }, () => items).flat();
  const digest = (names: string[]) => digestFiles(names.map((name) => join(folder, name)));

  test('are digested in their order, and a missing one is none', async () => {
    expect(await digest(repeat(['a', 'missing']).concat('large'))).toEqual([
      ...repeat([{ byteSize: 1, sha256: sha256('a') }, null]),
      { byteSize: 3_000_000, sha256: sha256('b'.repeat(3_000_000)) },
    ]);
  });

  test('fail when one cannot be read', async () => {
    // Joined to the folder, `.` is the folder itself: it exists, so its error is not turned into
    // null.
    await expect(digest(repeat(['a', '.']))).rejects.toMatchObject({ code: 'EISDIR' });
  });
});
