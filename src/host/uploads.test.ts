/*
 * Exercises the saving of uploads on a real file system, through a helper that fills in the
 * workspace. A fresh temporary folder is made before a test and removed after it, so names taken
 * in one test are free in the next. The tests look both at the path that comes back and at what is
 * in the folder afterwards, since a failed save must leave no half-written file.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { saveUpload } from './uploads.ts';

let workspace: string;
beforeEach(async () => {
  workspace = await mkdtemp(join(tmpdir(), 'uploads-'));
});
afterEach(() => rm(workspace, { recursive: true }));

const save = (filename: string, input: Buffer | Readable = Buffer.from('new')) =>
  saveUpload({ workspace, filename, input });

test('a file never replaces another one', async () => {
  await mkdir(join(workspace, 'uploads'));
  await writeFile(join(workspace, 'uploads/report-2.pdf'), 'made by hand');
  // The three saves run one after the other. The second finds number 1 and the handmade number 2
  // taken and gets 3; the third gets 4.
  expect([await save('report.pdf'), await save('report.pdf'), await save('report.pdf')]).toEqual([
    'uploads/report.pdf',
    'uploads/report-3.pdf',
    'uploads/report-4.pdf',
  ]);
  expect(await readFile(join(workspace, 'uploads/report-2.pdf'), 'utf8')).toBe('made by hand');
});

// Backticks become underscores, and half of a surrogate pair becomes U+FFFD. Where no usable name
// is left, as with ".." or an empty one, the fallback 附件 is used.
test.each([
  ['a Windows path', 'C:\\数据\\结果 `1`.csv', '结果 _1_.csv'],
  ['a path out of the folder', '../../.git/hooks/pre-commit', 'pre-commit'],
  ['the folder above', '..', '附件'],
  ['no name', '', '附件'],
  ['half a character', 'a\ud83d.txt', 'a\ufffd.txt'],
])('%s is kept under a safe name', async (_, filename, name) => {
  expect(await save(filename)).toBe(`uploads/${name}`);
  expect(await readdir(join(workspace, 'uploads'))).toEqual([name]);
});

test('what breaks off leaves nothing', async () => {
  // The first chunk arrives before the error, so the file exists already when the writing fails
  // and has to be removed again.
  const broken = Readable.from(
    (async function* () {
      yield 'begun';
      throw Object.assign(new Error('write'), { code: 'ENOSPC' });
    })(),
  );
  await expect(save('a.txt', broken)).rejects.toThrow('磁盘空间不足，腾出空间后重试。');
  expect(await readdir(join(workspace, 'uploads'))).toEqual([]);
});

test.each(['.', 'missing'])('nothing is written through a link to "%s"', async (target) => {
  await symlink(target, join(workspace, 'uploads'));
  await expect(save('a.txt')).rejects.toThrow('不读取符号链接。');
  // With "." the link leads back to the workspace, so a file written through it would show up here
  // as a.txt.
  expect(await readdir(workspace)).toEqual(['uploads']);
});
