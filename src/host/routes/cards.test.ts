/*
 * Takes one card through its whole life over HTTP, then checks that bad changes are refused. Each
 * refused case adds a card of its own, so its version is known and no case depends on another.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

const add = (card: object) => host.ask('POST', '/api/cards', card);
const change = (id: string, action: string, fields: object = {}) =>
  host.ask('POST', `/api/cards/${id}/${action}`, fields);

test('a card is added where the user put it, changed, moved, removed and restored', async () => {
  const { body: above } = await add({ role: 'hypothesis', content: '上级' });
  // The blanks around both texts are to be trimmed, and the place rounded to whole numbers: 1.6
  // and 2.2 both become 2.
  const sent = { title: ' 甲 ', content: ' 乙 ', position: { x: 1.6, y: 2.2 } };
  const { status, body } = await add(sent);
  const { id } = body.card;
  expect(status).toBe(201);
  // Neither role nor importance was sent, so these are the defaults.
  expect(body.card).toMatchObject({ role: 'question', title: '甲', content: '乙', importance: 3 });
  const find = ({ board }: typeof body) => board.nodes.find((node: typeof body) => node.id === id);
  expect(find(body)).toMatchObject({ x: 2, y: 2 });

  // A new card has version 1, and the update raises it to 2. The title was not sent and stays as
  // it was.
  const updated = await change(id, 'update', { content: '丙', expectedVersion: 1 });
  expect(updated.body.card).toMatchObject({ title: '甲', content: '丙', version: 2 });
  const { body: important } = await change(id, 'importance', { importance: 5 });
  expect(find(important)).toMatchObject({ importance: 5 });
  const { body: moved } = await change(id, 'parent', { parentId: above.card.id });
  expect(find(moved)).toMatchObject({ parent: above.card.id });
  // A null parent detaches the card, and its node then has no `parent` key at all.
  expect(find((await change(id, 'parent', { parentId: null })).body)).not.toHaveProperty('parent');
  expect(find((await change(id, 'remove')).body)).toBeUndefined();
  // The card comes back with its updated text, not with the one it was created with.
  expect(find((await change(id, 'restore')).body)).toMatchObject({ content: '丙' });
});

// The string '3' is refused although the number 3 would pass, and version 7 does not fit a card
// that has just been added.
test.each([
  ['importance', { importance: 6 }, '请指定 1～5 的重要级。'],
  ['importance', { importance: '3' }, '请指定 1～5 的重要级。'],
  ['update', { title: '丁', expectedVersion: 7 }, '卡片已更新，请重新读取。'],
  ['update', { content: { text: '丁' } }, '卡片标题与内容不能为空。'],
  ['parent', { parentId: randomUUID() }, '上级卡片不存在或已移除'],
])('of a card, "%s" refuses %o', async (action, fields, message) => {
  const { body } = await add({ content: '一' });
  // Noted after the card was added, so the comparison covers the refused change alone.
  const { head } = host.studio.space.research;
  const answer = await change(body.card.id, action, fields);
  expect(answer).toMatchObject({ status: 400, body: { error: expect.stringContaining(message) } });
  expect(host.studio.space.research.head).toBe(head);
});
