/*
 * Checks how the originals of materials are served and when they are refused. Materials are added
 * straight to the research store of a shared host and then fetched over its routes.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

/**
 * Latin-1 turns each character into one byte, so "\x89" stays the single byte that a PNG starts
 * with, and content.length below equals the size in bytes. UTF-8 would make two bytes of it.
 */
const add = async (name: string, content: string) => {
  const { research } = host.studio.space;
  return research.addMaterial({ name, bytes: Buffer.from(content, 'latin1') });
};

// The first name has no extension, so its type has to come from the bytes. The SVG must go out as
// plain bytes, because a browser could run its scripts if it were sent as an image.
test.each([
  ['a picture without an extension', '图', '\x89PNG\r\n\x1a\n', 'image/png'],
  ['a recording', 'talk.mp3', 'ID3', 'audio/mpeg'],
  ['a drawing, which can hold scripts', 'a.svg', '<svg/>', 'application/octet-stream'],
])('%s is sent as what it is', async (_, name, content, type) => {
  const { id } = await add(name, content);
  const { headers } = await host.ask('GET', `/api/materials/${id}/file?view`);
  expect(headers['content-type']).toBe(type);
  const { body } = await host.ask('GET', `/api/materials/${id}/preview`);
  expect(body).toMatchObject({ path: name, byteSize: content.length });
});

test('what has no file is refused', async () => {
  const { research } = host.studio.space;
  const card = await research.addCard({ content: '一' });
  // A material can be a mere web address. Its body has no object, which is what leads to the
  // answer that there is no original.
  const address = { title: 'a', origin: { kind: 'web', uri: 'https://papers.invalid/a' } };
  const record = { format: 'yarex.record/4.1', type: 'material', refs: [], body: address };
  const paper = await research.mutate(() => research.saveRecord({ ...record, id: randomUUID() }));
  const ask = async (id: string) => (await host.ask('GET', `/api/materials/${id}/file`)).body.error;
  expect(await ask(paper.id)).toBe('这份材料还没有原件。');
  // A card does exist under its id, but is answered like an unknown id because it is not a
  // material.
  expect(await ask(card.id)).toBe('材料不存在。');
  expect(await ask(randomUUID())).toBe('材料不存在。');
});
