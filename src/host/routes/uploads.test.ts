/*
 * Checks the way of an attachment into the project's `uploads` folder and back, and what is
 * refused on that way. One host serves all tests, so the files of the first test are still there
 * when the next lists the folder. Files go in as raw bytes or as base64 in JSON, and come out
 * whole or as a preview.
 */
import { readdir, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

/**
 * A function, because `host` is set only in `beforeAll`, after this line has run. Raw bytes need
 * the origin of our own page; without it the upload is refused.
 */
const binary = () => ({
  'content-type': 'application/octet-stream',
  origin: new URL(host.url).origin,
});

test('an attachment comes back as it was sent, as bytes and as text', async () => {
  // In UTF-8 '%PDF-1.7 ' takes 9 bytes and each of the two Chinese characters 3, which makes the
  // 15 expected below.
  const bytes = Buffer.from('%PDF-1.7 数据');
  const target = `/api/uploads?filename=${encodeURIComponent('结果.pdf')}`;
  const sent = await host.ask('POST', target, bytes, binary());
  expect(sent).toMatchObject({ status: 201, body: { path: 'uploads/结果.pdf', size: 15 } });
  // The same name a second time gets '-2' before its ending, so the first file is not overwritten.
  const again = { filename: '结果.pdf', base64: bytes.toString('base64') };
  const second = await host.ask('POST', '/api/uploads', again);
  expect(second).toMatchObject({ status: 201, body: { path: 'uploads/结果-2.pdf' } });

  const path = encodeURIComponent(second.body.path);
  const shown = await host.ask('GET', `/api/uploads/file?path=${path}&view`);
  expect([shown.headers['content-type'], shown.body]).toEqual(['application/pdf', `${bytes}`]);
  const preview = await host.ask('GET', `/api/uploads/preview?path=${path}`);
  expect(preview.body).toMatchObject({ byteSize: 15, truncated: false, content: `${bytes}` });
});

test('an upload that breaks off leaves nothing', async () => {
  const uploads = join(host.directory, 'uploads');
  const before = await readdir(uploads);
  // Promises 1e9 bytes but sends five, so the host still waits for the rest when the connection is
  // cut.
  const sending = request(new URL('/api/uploads?filename=big.bin', host.url), {
    method: 'POST',
    headers: { ...binary(), 'content-length': 1e9 },
  });
  sending.on('error', () => {}); // it is we who end it
  sending.write('begun');
  // The file has to be there before the cut. Otherwise the folder could be unchanged just because
  // the upload had not begun.
  await vi.waitFor(async () => expect(await readdir(uploads)).toContain('big.bin'));
  sending.destroy();
  await vi.waitFor(async () => expect(await readdir(uploads)).toEqual(before));
});

test.each([
  ['no name', '', Buffer.from('a'), '附件需要文件名。'],
  ['a name that is none', '', { filename: 7, base64: '' }, '附件需要文件名和原始内容。'],
])('%s is refused', async (_, query, body, error) => {
  // Bytes take the stream branch of the route, an object the JSON branch; each has a message of
  // its own.
  const headers = body instanceof Buffer ? binary() : {};
  const answer = await host.ask('POST', `/api/uploads${query}`, body, headers);
  expect(answer).toMatchObject({ status: 400, body: { error } });
});

test.each([
  ['a file of the project', 'notes.md', 400, '只能读取聊天附件。'],
  ['a path that leads there', 'uploads/../notes.md', 400, '文件路径无效。'],
  ['a missing file', 'uploads/missing', 404, ''],
])('%s is no attachment', async (_, path, status, error) => {
  // The file does exist, so the first two refusals come from the path and not from a file that is
  // missing.
  await writeFile(join(host.directory, 'notes.md'), 'private');
  for (const kind of ['file', 'preview']) {
    const answer = await host.ask('GET', `/api/uploads/${kind}?path=${encodeURIComponent(path)}`);
    expect(answer).toMatchObject({ status, body: { error: expect.stringContaining(error) } });
  }
});
