/*
 * Checks `writeAtomic` and `digestFile` on real files, in a new temporary folder for each test
 * that is removed afterwards. The tests list the folder as well as read the files, so that a
 * leftover temporary file is noticed.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { digestFile, sha256 } from './digest.ts';
import { writeAtomic } from './write-file.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'write-file-'));
});
afterEach(() => rm(folder, { recursive: true }));

test('of two writers at once one wins whole, and nothing else remains', async () => {
  // The folder `new` does not exist yet, so both writers also compete in creating it.
  const file = join(folder, 'new', 'state.json');
  const texts = ['a', 'b'].map((letter) => letter.repeat(3_000_000));
  await Promise.all(texts.map((text) => writeAtomic(file, text)));
  expect(texts).toContain(await readFile(file, 'utf8'));
  expect(await readdir(join(folder, 'new'))).toEqual(['state.json']);
});

test('a write that fails leaves everything as it was', async () => {
  // A folder with something in it cannot be replaced by a file, so the write fails at the rename,
  // when the temporary file already exists.
  await mkdir(join(folder, 'taken'));
  await writeFile(join(folder, 'taken', 'file'), 'old');
  await expect(writeAtomic(join(folder, 'taken'), 'new')).rejects.toThrow();
  expect(await readdir(folder, { recursive: true })).toEqual(['taken', join('taken', 'file')]);
});

test('a file has the digest of its bytes, however many reads it takes', async () => {
  // The pattern has 6 bytes and the length is no multiple of that, so the last character is cut
  // short: decoding the file as text would change its bytes.
  const bytes = Buffer.alloc(2_500_001, '中文');
  await writeFile(join(folder, 'big'), bytes);
  expect(await digestFile(join(folder, 'big'))).toEqual({
    byteSize: bytes.length,
    sha256: sha256(bytes),
  });
});
