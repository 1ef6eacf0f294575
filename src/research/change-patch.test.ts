/*
 * Checks each patch twice: as it is written, and by merging it back.
 */
import { expect, test } from 'vitest';
import { mergePatch } from '#yarex4/merge-patch';
import { changePatch } from './change-patch.ts';

test.each([
  ['nothing', { a: 1, b: { c: [1] } }, { a: 1, b: { c: [1] } }, {}],
  ['a member of a member', { a: 1, b: { c: 1, d: 2 } }, { a: 1, b: { c: 1 } }, { b: { d: null } }],
  ['a list', { a: [1, { b: 1 }] }, { a: [1, { b: 2 }] }, { a: [1, { b: 2 }] }],
  ['what becomes an object', { a: 'x' }, { a: { b: 1 } }, { a: { b: 1 } }],
  ['what is unset', { a: 1 }, { a: undefined }, { a: null }],
])('only what changed is written: %s', (_, before, after, patch) => {
  expect(changePatch(before, after)).toEqual(patch);
  // The round trip through JSON drops undefined members, so `{ a: undefined }` is compared as
  // `{}`, which is what merging `{ a: null }` leaves.
  expect(mergePatch(before, patch)).toEqual(JSON.parse(JSON.stringify(after)));
});
