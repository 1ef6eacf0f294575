/*
 * Checks that `containedFile` gives back a regular file inside a folder and refuses everything
 * else. Before each test a new temporary tree is built in which `work` is the folder asked about
 * and `secret` lies beside it, so a path that got out would find a real file and the test would
 * notice.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { containedFile } from './contained-path.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'contained-path-'));
  await mkdir(join(folder, 'work/数据'), { recursive: true });
  await writeFile(join(folder, 'secret'), '');
  await writeFile(join(folder, 'work/数据/a.txt'), '');
  // Leads from `work` back to its parent, so `up/secret` gets out without any `..` in it.
  await symlink(folder, join(folder, 'work/up'));
  await symlink('a.txt', join(folder, 'work/数据/link'));
});
afterEach(() => rm(folder, { recursive: true }));

test('a file in the folder is found', async () => {
  const file = await containedFile(join(folder, 'work'), '数据/a.txt');
  expect(file).toBe(join(folder, 'work/数据/a.txt'));
});

test.each([
  ['a path out of the folder', '../secret', { message: '文件路径无效。' }],
  ['a linked folder on the way', 'up/secret', { message: '不读取符号链接。' }],
  ['a linked file', '数据/link', { message: '不读取符号链接。' }],
  ['a folder', '数据', { message: '这不是文件。' }],
  ['a missing file', '数据/b.txt', { code: 'ENOENT' }],
])('%s is refused', async (_, path, error) => {
  await expect(containedFile(join(folder, 'work'), path)).rejects.toMatchObject(error);
});
