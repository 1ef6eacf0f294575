/*
 * Runs the file helpers against a real temporary folder: writing once, adopting by content,
 * cloning, listing shards, testing for existence and finding unpacked files. Each test gets a new
 * folder that is removed afterwards, so files never carry over. Only the launch settings are
 * shared state, and the last group puts them back itself.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  adoptFile,
  cloneFile,
  exists,
  listShards,
  resolveUnpackedPath,
  sha256,
  shardPath,
  writeOnce,
} from './files.ts';
import { setLaunch } from './launch.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'files-'));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * The mask drops the bits for the file type and leaves the permissions.
 */
const modeOf = async (file: string) => (await stat(file)).mode & 0o777;

test('a file written once is read-only and never written again', async () => {
  // The folder `new` does not exist yet, so the write has to create it.
  const file = join(folder, 'new', 'file');
  expect(await writeOnce(file, 'first')).toBe(true);
  expect(await writeOnce(file, 'second')).toBe(false);
  expect(await readFile(file, 'utf8')).toBe('first');
  expect(await modeOf(file)).toBe(0o444);
});

describe('adopting a file', () => {
  const adopt = (source: string) =>
    adoptFile(source, {
      staging: join(folder, 'staging'),
      targetFor: (identity) => shardPath(join(folder, 'store'), identity.sha256),
    });

  test('keeps one read-only copy of its own, however often', async () => {
    const source = join(folder, '-原件 [1].txt');
    await writeFile(source, 'bytes');
    const sha = sha256('bytes');
    expect(await adopt(source)).toEqual({ byteSize: 5, sha256: sha });
    expect(await adopt(source)).toEqual({ byteSize: 5, sha256: sha });
    // Changing the source after adoption shows that the stored copy does not follow it.
    await writeFile(source, 'other');

    const stored = shardPath(join(folder, 'store'), sha);
    expect(await readFile(stored, 'utf8')).toBe('bytes');
    expect(await modeOf(stored)).toBe(0o444);
    // The second adoption finds its target in place and renames nothing, so its staged copy has to
    // be deleted.
    expect(await readdir(join(folder, 'staging'))).toEqual([]);
  });

  test('leaves nothing behind when there is no such file', async () => {
    await expect(adopt(join(folder, 'missing'))).rejects.toMatchObject({ code: 'ENOENT' });
    // The staging folder is made before the copy is tried; it exists, and must be empty.
    expect(await readdir(join(folder, 'staging'))).toEqual([]);
  });
});

test('a copy and its source go separate ways', async () => {
  const [source, copy] = [join(folder, 'source'), join(folder, 'copy')];
  await writeFile(source, 'old');
  // The target starts out longer than the source: if it were not cut to size, the end of the old
  // text would show.
  await writeFile(copy, 'something longer');
  await cloneFile(source, copy);
  await writeFile(source, 'new');
  expect(await readFile(copy, 'utf8')).toBe('old');
});

test('only whole hashes in their own shard are listed', async () => {
  expect(await listShards(join(folder, 'missing'))).toEqual([]);
  const hash = `ab${'0'.repeat(62)}`;
  // Only the first name counts without a suffix, and only the second with `.json`. The others fail
  // as a temporary file, a hash in the wrong shard, capitals in the hash or the folder, and a
  // plain file where a shard folder would be.
  for (const name of [
    `ab/${hash}`,
    `ab/${hash}.json`,
    `ab/.${hash}.tmp`,
    `ab/cd${'0'.repeat(62)}`,
    `ab/${hash.toUpperCase()}`,
    `AB/${hash}`,
    'cd',
  ]) {
    // Joining `..` gives the parent folder of each name; for `cd` that is the test folder itself.
    await mkdir(join(folder, name, '..'), { recursive: true });
    await writeFile(join(folder, name), '');
  }
  expect(await listShards(folder)).toEqual([hash]);
  expect(await listShards(folder, '.json')).toEqual([hash]);
});

test('a link that leads nowhere exists, and no other trouble passes for absence', async () => {
  await symlink('nowhere', join(folder, 'link'));
  expect(await exists(join(folder, 'link'))).toBe(true);
  expect(await exists(join(folder, 'nowhere'))).toBe(false);
  // A name of 300 characters is too long for the file system. That error must come through, since
  // answering false would claim that the name is free.
  await expect(exists(join(folder, 'a'.repeat(300)))).rejects.toMatchObject({
    code: 'ENAMETOOLONG',
  });
});

describe('a file of the packed application', () => {
  beforeEach(async () => {
    setLaunch({ kind: 'desktop', archive: 'app.pack' });
    await mkdir(join(folder, 'app.pack.unpacked'));
    await writeFile(join(folder, 'app.pack.unpacked', 'tool.js'), '');
  });
  // The launch settings belong to the module, so they would otherwise stay in force after this
  // group.
  afterEach(() => setLaunch({ kind: 'cli', archive: null }));

  test.each([
    ['is found unpacked', 'app.pack/tool.js', 'app.pack.unpacked/tool.js'],
    ['stays where it is without an unpacked twin', 'app.pack/other.js', 'app.pack/other.js'],
    ['is no file of a similar name', 'my-app.pack/tool.js', 'my-app.pack/tool.js'],
  ])('%s', (_, packed, expected) => {
    // Only a whole path segment equal to the archive's name is replaced, and a path and a file URL
    // must lead to the same result.
    expect(resolveUnpackedPath(join(folder, packed))).toBe(join(folder, expected));
    expect(resolveUnpackedPath(pathToFileURL(join(folder, packed)).href)).toBe(
      join(folder, expected),
    );
  });
});
