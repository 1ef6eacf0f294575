/*
 * Runs `readPage` on a small folder of built pages in the temporary directory, with one file lying
 * outside of it. The cases check which file answers a path and how long browsers may keep it.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readPage } from './page-files.ts';

let home: string;
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'page-files-'));
  await mkdir(join(home, 'dist/assets'), { recursive: true });
  // Each file contains its own name, so the body of a reply tells which one was read.
  for (const name of [
    'secret.json',
    'dist/index.html',
    'dist/assets/a b.js',
    'dist/assets/a.js.map',
  ]) {
    await writeFile(join(home, name), name);
  }
});
afterAll(() => rm(home, { recursive: true }));

// `/..%2fsecret.json` leads to an existing file of a known type, so only the check of the folder
// keeps it from being served.
test.each([
  ['the page', '/', 'dist/index.html', 'no-cache'],
  ['a place in the page', '/some/place', 'dist/index.html', 'no-cache'],
  ['a script', '/assets/a%20b.js', 'dist/assets/a b.js', 'public, max-age=31536000, immutable'],
  ['a file of no known type', '/assets/a.js.map', 'dist/index.html', 'no-cache'],
  ['a folder', '/assets', 'dist/index.html', 'no-cache'],
  ['a way out', '/..%2fsecret.json', 'dist/index.html', 'no-cache'],
])('%s', async (_, path, content, caching) => {
  const { status, body, headers } = await readPage(path, join(home, 'dist'));
  expect([status, String(body)]).toEqual([200, content]);
  expect(headers).toMatchObject({
    'cache-control': caching,
    'content-security-policy': "frame-ancestors 'self'",
  });
});

// `home` itself has no `index.html`; that lies in `dist`.
test('pages that are not built', async () => {
  expect(await readPage('/', home)).toMatchObject({ status: 503, body: '工作台页面还没有构建。' });
});
