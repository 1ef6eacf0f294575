/*
 * Pins how stripUndefined treats unset values in nested objects and arrays, where an item becomes
 * null so that later items keep their index.
 */
import { expect, test } from 'vitest';
import { stripUndefined } from './documents.ts';

test('a document keeps everything but what is not set', () => {
  const document = {
    a: undefined,
    b: [1, undefined, { c: undefined }],
    d: { e: undefined },
    f: null,
  };
  // toStrictEqual matters here: toEqual would also accept members that are still present as
  // undefined.
  expect(stripUndefined(document)).toStrictEqual({ b: [1, null, {}], d: {}, f: null });
});
