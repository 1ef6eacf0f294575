/*
 * Checks that `previewFile`, which reads no more than 2 MiB and one byte, gives the same result as
 * `preview` does with all the bytes.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { preview } from './preview.ts';
import { previewFile } from './preview-file.ts';

// In the 5 MiB case the bytes read are fewer than the file has, so `byteSize` must come from the
// file's own size.
test.each([
  ['a table that is shown whole', 'a.csv', 2 * 1024 * 1024],
  ['a table that is not', 'a.csv', 2 * 1024 * 1024 + 1],
  ['a large text', 'a.txt', 5 * 1024 * 1024],
  ['an empty file', 'a.txt', 0],
])('%s is shown as if all of it had been read', async (_, name, size) => {
  const folder = await mkdtemp(join(tmpdir(), 'preview-file-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const bytes = Buffer.alloc(size, 'a');
  await writeFile(join(folder, name), bytes);
  expect(await previewFile(name, join(folder, name))).toEqual(preview(name, bytes));
});
