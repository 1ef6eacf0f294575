import { truncate, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { WorkTree } from '#yarex4/git/fixture';
import { KnownFiles } from './known-files.ts';

const read = vi.hoisted(() => vi.fn());
vi.mock('#yarex4/file-identity', async (original) => {
  const module = await original<typeof import('#yarex4/file-identity')>();
  return { ...module, identity: read.mockImplementation(module.identity) };
});

test('a large file is read once, also when the project is opened again, until it changes', async () => {
  const tree = await WorkTree.create();
  const { directory } = tree;
  const file = join(directory, 'data.bin');
  await tree.write('data.bin', '');
  await truncate(file, 20 * 1024 * 1024);
  const open = async () => {
    await new Promise((resolve) => setTimeout(resolve, 20)); // longer than a file system's clock steps
    return (await new KnownFiles(directory).identity(file)).digest;
  };
  const digest = await open();
  expect(await open()).toBe(digest);
  expect(read).toHaveBeenCalledTimes(1);
  await utimes(file, 0, 0);
  expect(await open()).toBe(digest);
  expect(read).toHaveBeenCalledTimes(2);
});
