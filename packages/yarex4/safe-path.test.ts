/*
 * Checks which names `safePath` accepts below a project folder and how large a file `readWorkFile`
 * reads. Each case gets a temporary tree of its own, with a file, a link to a folder and a link to
 * nothing.
 */
import { stat, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { WorkTree } from './git/fixture.ts';
import { metadataLimitBytes, readWorkFile, safePath } from './safe-path.ts';

describe('a path inside the project', () => {
  // What is missing is no error, not even a missing folder without `parents`: the path comes back
  // and nothing is made.
  test.each([
    ['folder/file', {}],
    ['folder/missing', {}],
    ['missing/missing', {}],
    ['folder', { allowDirectory: true }],
  ])('%s is allowed with %j', async (name, options) => {
    const { directory } = await arrange();
    expect(await safePath(directory, name, options)).toBe(join(directory, name));
  });

  // `link` is refused although it stays inside the project, and `broken` because `lstat` sees the
  // link itself, not its missing target.
  test.each([
    ['../outside', {}],
    ['/etc/passwd', {}],
    ['link', {}],
    ['link/file', { parents: true }],
    ['broken', {}],
    ['folder', {}],
    ['folder/file/below', { parents: true }],
  ])('%s is refused with %j', async (name, options) => {
    const { directory } = await arrange();
    await expect(safePath(directory, name, options)).rejects.toMatchObject({ code: 'E_PATH' });
  });

  test('gets its folders, also for many at once', async () => {
    const { directory } = await arrange();
    const paths = ['a/b/1', 'a/b/2', 'a/b/3'].map((name) =>
      safePath(directory, name, { parents: true }),
    );
    // All three may find `a` missing at once; the recursive `mkdir` accepts a folder that another
    // call has just made.
    await Promise.all(paths);
    expect((await stat(join(directory, 'a/b'))).isDirectory()).toBe(true);
  });

  async function arrange(): Promise<WorkTree> {
    const tree = await WorkTree.create();
    await tree.write('folder/file', '');
    await symlink('folder', join(tree.directory, 'link'));
    await symlink('nowhere', join(tree.directory, 'broken'));
    return tree;
  }
});

test('metadata is read up to 8 MiB', async () => {
  const tree = await WorkTree.create();
  await tree.write('a', 'x'.repeat(metadataLimitBytes));
  expect(await readWorkFile(tree.directory, 'a')).toHaveLength(metadataLimitBytes);
  // The limit itself still passes, 8,388,608 bytes; one more is refused.
  await tree.write('a', 'x'.repeat(metadataLimitBytes + 1));
  await expect(readWorkFile(tree.directory, 'a')).rejects.toMatchObject({
    code: 'L_RESOURCE_LIMIT',
  });
});
