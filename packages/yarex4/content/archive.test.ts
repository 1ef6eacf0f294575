import { appendFile, link, readdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ArchiveOptions } from '#yarex4/content';
import { assetPath } from '#yarex4/format';
import { identityOf, keptPath, openContent, pointerTo } from './fixture.ts';
import { readUnchanged } from './workspace-source.ts';

vi.mock('node:fs/promises', async (load) => {
  const files = await load<typeof import('node:fs/promises')>();
  return { ...files, link: vi.fn(files.link) };
});

test('the same file is archived once, another of the same name gets a number', async () => {
  const { tree, content, read } = await openContent();
  const archive = (text: string) => content.archive(Buffer.from(text), { filename: 'a.txt' });
  expect(await archive('one')).toEqual({ ...identityOf('one'), path: 'materials/a.txt' });
  expect(await archive('two')).toEqual({ ...identityOf('two'), path: 'materials/a-2.txt' });
  expect(await archive('six')).toEqual({ ...identityOf('six'), path: 'materials/a-3.txt' });
  expect(await archive('two')).toEqual({ ...identityOf('two'), path: 'materials/a-2.txt' });
  expect([await read('materials/a-3.txt'), await read(keptPath('six'))]).toEqual(['six', 'six']);
  expect(await readdir(join(tree.directory, '.sylvent/staging'))).toEqual([]);
});

describe('a file is archived', () => {
  test.each<[string, string, ArchiveOptions, string]>([
    ['from outside', '../外 1.txt', {}, 'materials/外 1.txt'],
    ['from the inputs of a run', 'inputs/a.txt', {}, 'materials/a.txt'],
    ['where it lies in the workspace', 'notes/[1].txt', { filename: 'b' }, 'notes/[1].txt'],
    ['where it is wanted', 'notes/[1].txt', { preferredPath: '-x/y' }, '-x/y'],
    ['into a folder', '../外 1.txt', { directory: 'data/raw', filename: 'a:b' }, 'data/raw/a_b'],
  ])('%s', async (_, source, options, path) => {
    const { tree, content, read } = await openContent();
    await tree.write(source, 'text', { mode: 0o600 });
    const archived = await content.archive(join(tree.directory, source), options);
    expect(archived).toEqual({ ...identityOf('text'), path });
    expect([await read(path), await read(source)]).toEqual(['text', 'text']);
  });
});

test('bytes without a name are found in the workspace, or get a name of their own', async () => {
  const { tree, content } = await openContent();
  await tree.write('node_modules/a', 'text');
  await tree.write('deep/er/a', 'text');
  const archive = async (text: string) => (await content.archive(Buffer.from(text))).path;
  expect(await archive('text')).toBe('deep/er/a');
  expect(await archive('')).toBe('materials/blob-e3b0c44298fc');
});

test.each<[string, string, ArchiveOptions, string]>([
  ['a folder', '../folder', {}, 'E_PATH'],
  ['a link', 'link/link', {}, 'E_PATH'],
  ['a file that is not there', '../missing', {}, 'ENOENT'],
  ['a place among the records', '../folder/a', { preferredPath: 'yarex/a' }, 'E_PATH'],
  ['a place outside', '../folder/a', { directory: '../b' }, 'E_PATH'],
  ['a place behind a link', '../folder/a', { preferredPath: 'link/b' }, 'E_PATH'],
  [
    'a place that holds another file',
    '../folder/a',
    { preferredPath: 'b', overwriteIfMismatch: true },
    'E_CONTENT_MISMATCH',
  ],
])('%s is refused, and nothing is left behind', async (_, source, options, code) => {
  const { tree, content, read } = await openContent();
  await tree.write('../folder/a', 'a');
  await tree.write('b', 'b');
  await symlink('../folder', join(tree.directory, 'link'));
  await symlink('a', join(tree.directory, 'link/link'));
  const file = join(tree.directory, source);
  await expect(content.archive(file, options)).rejects.toMatchObject({ code });
  expect([await read('b'), await readdir(join(tree.directory, 'link'))]).toEqual([
    'b',
    ['a', 'link'],
  ]);
  expect(await readdir(join(tree.directory, '.sylvent/staging'))).toEqual([]);
});

test('a file that somebody writes to meanwhile is refused', async () => {
  const { tree } = await openContent();
  await tree.write('log.txt', 'one');
  const file = join(tree.directory, 'log.txt');
  await expect(readUnchanged(file, () => appendFile(file, 'two'))).rejects.toMatchObject({
    code: 'E_CONCURRENT',
    message: '收存期间原文件发生变化，请停止写入后重试。',
  });
});

test('a file can be archived again after the user edited its first copy', async () => {
  const { tree, content, read } = await openContent();
  const archive = () => content.archive(Buffer.from('first'), { filename: 'a.txt' });
  await archive();
  await appendFile(join(tree.directory, 'materials/a.txt'), ' draft');
  expect(await archive()).toEqual({ ...identityOf('first'), path: 'materials/a-2.txt' });
  expect(await read('materials/a.txt')).toBe('first draft');
  expect(await read(keptPath('first'))).toBe('first');
});

test('a disk without hard links gets copies', async () => {
  vi.mocked(link).mockRejectedValue(Object.assign(new Error('refused'), { code: 'EPERM' }));
  onTestFinished(() => void vi.mocked(link).mockReset());
  const { content, read } = await openContent();
  for (const [text, path] of [
    ['one', 'a'],
    ['two', 'a-2'],
    ['one', 'a'],
  ] as const) {
    const archived = await content.archive(Buffer.from(text), { preferredPath: 'a' });
    expect(archived).toEqual({ ...identityOf(text), path });
    expect([await read(path), await read(keptPath(text))]).toEqual([text, text]);
  }
});

test('where Git LFS tracks a path, it holds the file from then on', async () => {
  const { tree, content, read } = await openContent();
  await tree.write('.gitattributes', 'papers/** filter=lfs\n');
  await tree.write('papers/b.pdf', pointerTo('two'));
  const stored = async (text: string, filename: string) => {
    const { digest } = identityOf(text);
    expect(await content.lfsFile(digest)).toBeNull();
    const options = { directory: 'papers', filename };
    expect((await content.archive(Buffer.from(text), options)).path).toBe(`papers/${filename}`);
    return content.lfsFile(digest);
  };
  expect(await stored('one', 'a.pdf')).toContain('.git/lfs/objects/');
  expect(await stored('two', 'b.pdf')).toContain('.git/lfs/objects/');
  expect(await read('papers/b.pdf')).toBe(pointerTo('two'));
});

test('a repository of format 4 keeps files by their digest', async () => {
  const { tree, content, read } = await openContent();
  await tree.write('yarex/manifest.json', '{"format":"yarex.repository/4"}');
  await tree.write('a.txt', 'one');
  const file = join(tree.directory, 'a.txt');
  const asset = assetPath(identityOf('one').digest);
  for (const _ of ['first', 'again']) {
    expect(await content.archive(file)).toEqual(identityOf('one'));
    expect([await read(asset), await read(keptPath('one'))]).toEqual(['one', 'one']);
  }
  await appendFile(join(tree.directory, asset), ', damaged');
  await expect(content.archive(file)).rejects.toMatchObject({
    code: 'E_CONTENT_MISMATCH',
    message: '已有摘要路径内容损坏，保留现场，未覆盖。',
  });
  expect(await read(asset)).toBe('one, damaged');
});
