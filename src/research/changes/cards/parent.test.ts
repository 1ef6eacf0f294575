/*
 * Tests `parentRef` against a few cards held in a map: a chain of three, and two cards that form a
 * loop.
 */
import { expect, test } from 'vitest';
import type { YarexRecord } from '#yarex4/types';
import { parentRef } from './parent.ts';

/**
 * The empty target id of a card without a parent goes unused, because its `refs` stay empty.
 */
const card = (id: string, parent?: string): [string, YarexRecord] => {
  const target = { kind: 'record', id: parent ?? '' } as const;
  const refs = parent ? [{ key: 'parent', rel: 'sylvent.parent', target }] : [];
  return [id, { format: 'yarex.record/4.1', id, type: 'card', refs, body: {} }];
};
const records = new Map([
  card('top'),
  card('middle', 'top'),
  card('low', 'middle'),
  card('a', 'b'), // two cards that were hung below each other by hand
  card('b', 'a'),
]);

test('a card hangs below another', () => {
  const reference = { key: 'parent', rel: 'sylvent.parent', target: { kind: 'record', id: 'low' } };
  expect(parentRef(records, { parentId: 'low', card: 'new' })).toEqual(reference);
  // The walk from `a` goes to `b` and back to `a`; the test would hang if a loop that is already
  // there did not end it.
  expect(parentRef(records, { parentId: 'a', card: 'new' })).toMatchObject({ key: 'parent' });
  expect(parentRef(records, { parentId: '', card: 'new' })).toBeNull();
});

test.each([
  ['itself', 'top', '卡片不能挂在自己下面。'],
  ['a card below it', 'low', '不能挂到自己的下级下面，这会形成环。'],
  ['a card that is gone', 'gone', '上级卡片不存在或已移除：gone'],
])('a card never hangs below %s', (_, parentId, message) => {
  // The card being moved is `top`. Below `low` it would close a ring, since `low` leads to
  // `middle` and that to `top`.
  expect(() => parentRef(records, { parentId, card: 'top' })).toThrow(message);
});
