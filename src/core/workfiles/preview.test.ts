/*
 * Checks where `preview` cuts tables and other texts, and that binary content gives null.
 */
import { expect, test } from 'vitest';
import { preview } from './preview.ts';

const MiB = 1024 * 1024;

// A text is cut at 262,144 bytes, which is 87,381 characters of three bytes and one byte over;
// that partial character must not show.
test.each([
  ['a table', 'a/结果.CSV', 'a'.repeat(3 * MiB), 'a'.repeat(2 * MiB)],
  ['a text, cut within a character', 'a.txt', '数'.repeat(MiB), '数'.repeat(MiB / 4 / 3)],
])('%s is shown up to its limit', (_, path, text, content) => {
  const bytes = Buffer.from(text);
  const expected = { path, byteSize: bytes.length, truncated: true, binary: false, content };
  expect(preview(path, bytes)).toEqual(expected);
});

test('a picture has no text', () => {
  const bytes = Buffer.from('89504e470d0a1a0a', 'hex');
  const expected = { path: 'a.png', byteSize: 8, truncated: false, binary: true, content: null };
  expect(preview('a.png', bytes)).toEqual(expected);
});
