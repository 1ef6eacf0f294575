/*
 * Checks the status, headers and streamed content that `fileResponse` gives for a file on disk.
 * Every case writes its content to the same path without an extension, so the type can come only
 * from the given name, the query and the first bytes.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { fileResponse } from './replies.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'replies-'));
});
afterAll(() => rm(folder, { recursive: true }));

const named = (kind: string, name: string) => ({
  'content-disposition': `${kind}; filename*=UTF-8''${encodeURIComponent(name)}`,
});
const saved = { 'content-type': 'application/octet-stream' };
const inFrame = { 'content-security-policy': "frame-ancestors 'self'; base-uri 'none'" };

// `a/论文` has no extension, so the PDF is known by its first bytes alone. The drawing and the empty
// file match nothing that may be shown, and become downloads in spite of `?view`.
test.each([
  ['a picture', 'a/图.JPG', '?view', 'x', { 'content-type': 'image/jpeg' }],
  ['a PDF', 'a/论文', '?view=1', '%PDF-1.7', { 'content-type': 'application/pdf', ...inFrame }],
  ['a picture to save', 'a/图.jpg', '', 'x', { ...saved, ...named('attachment', '图.jpg') }],
  ['a drawing, which may hold scripts', 'b.svg', '?view', '<svg>', saved],
  ['an empty file', 'b.html', '?view', '', { ...saved, ...named('attachment', 'b.html') }],
])('%s', async (_, name, query, content, headers) => {
  const file = join(folder, 'file');
  await writeFile(file, content);
  const reply = await fileResponse(new URL(query, 'http://localhost'), { name, file });
  // Headers beyond those listed are ignored here.
  expect(reply).toMatchObject({ status: 200, headers });
  expect(await text(reply.body as NodeJS.ReadableStream)).toBe(content);
});
