/*
 * Checks which files an inventory lists, in which order and with which digests, and how a folder
 * is recognised as a cache. Each test fills an empty temporary folder through `write`, and
 * `pathsIn` reduces the inventory to its paths where the bytes do not matter.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { sha256 } from '#system/digest';
import { inventory, isCacheDirectory } from './inventory.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inventory-'));
});
afterEach(() => rm(folder, { recursive: true }));

async function write(...paths: string[]): Promise<void> {
  for (const path of paths) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    // Each file holds its own path as text, so the expected size and digest can be worked out from
    // the path alone.
    await writeFile(join(folder, path), path);
  }
}

const pathsIn = async (prefix?: string, options?: Parameters<typeof inventory>[2]) =>
  (await inventory(folder, prefix, options)).map(({ path }) => path);

describe('the inventory of a folder', () => {
  test('lists regular files by their bytes, in byte order', async () => {
    await write('a.txt', 'B.txt', 'a/-数 据 [1].txt', 'a-b');
    // Capitals come before small letters, and `-`, `.` and `/` follow one another in ASCII, hence
    // `a-b`, `a.txt`, `a/…`.
    const listed = ['B.txt', 'a-b', 'a.txt', 'a/-数 据 [1].txt'];
    expect(await inventory(folder)).toEqual(
      listed.map((path) => ({ path, byteSize: Buffer.byteLength(path), sha256: sha256(path) })),
    );
  });

  test('leaves out caches, private folders and links', async () => {
    await write('.venv/a', 'src/node_modules/a', 'yarex/a', '.git/a', '.DS_Store', 'src/.DS_Store');
    // One `.dist-info` folder drops all of `site`, even `site/x/a`; `pyvenv.cfg` does the same to
    // `python`.
    await write('site/x.dist-info/a', 'site/x/a', 'old/x.egg-info/a', 'python/pyvenv.cfg');
    await symlink('/etc', join(folder, 'link'));
    await symlink('/etc/hosts', join(folder, 'src/hosts'));
    // These stay: names are compared with their case, and `x.dist-info` is a file here, not a
    // folder.
    await write('src/a', 'Yarex/a', 'x.dist-info');
    expect(await pathsIn()).toEqual(['Yarex/a', 'src/a', 'x.dist-info']);
  });

  test('leaves out what the caller ignores', async () => {
    await write('uploads/a', 'src/uploads/a', 'src/a');
    // The callback gets the path from the root, not the bare name, so `src/uploads` is kept.
    expect(await pathsIn('', { ignore: (path) => path === 'uploads' })).toEqual([
      'src/a',
      'src/uploads/a',
    ]);
  });

  test('of a part of it keeps the whole paths, and that part must exist', async () => {
    await write('src/a/b', 'other');
    expect(await pathsIn('src/a')).toEqual(['src/a/b']);
    // A missing prefix is an error because it was asked for by name, while a missing root, as in
    // the next test, counts as empty.
    await expect(inventory(folder, 'missing')).rejects.toMatchObject({ code: 'ENOENT' });
  });

  test('that does not exist is empty', async () => {
    expect(await inventory(join(folder, 'missing'))).toEqual([]);
  });
});

test('a folder of installed packages is a cache, one that cannot be listed is none', async () => {
  await write('site/x.egg-info/a', 'src/a');
  expect(await isCacheDirectory(folder, 'site')).toBe(true);
  expect(await isCacheDirectory(folder, 'src')).toBe(false);
  expect(await isCacheDirectory(folder, 'missing')).toBe(false);
});
