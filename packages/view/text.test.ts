/*
 * Runs tables of good and bad input through `checkRelative` and `decodeText`: a path comes back
 * unchanged or throws, and bytes come back as text or as null.
 */
import { describe, expect, test } from 'vitest';
import { checkRelative, decodeText } from './text.ts';

describe('a relative path', () => {
  test.each(['a', '数据/a b.txt', '.env', '...', 'a/..b', 'a:b'])('may be %j', (path) => {
    expect(checkRelative(path)).toBe(path);
  });

  test.each([
    ...['', '/', '/a', 'a/', 'a//b', '.', 'a/./b', '..', '../a', 'a/..'],
    ...['a\\b', 'C:/a', undefined, 7],
  ])('may not be %j', (path) => {
    expect(() => checkRelative(path)).toThrow('文件路径无效。');
  });
});

describe('text in bytes', () => {
  const encode = (text: string) => new TextEncoder().encode(text);
  // Each of the two characters takes three bytes, so the first 5 of the 6 bytes hold one whole
  // character and two bytes of the next.
  const bytes = encode('数据');
  test.each([
    ['whole', bytes, {}, '数据'],
    ['behind a byte-order mark', encode('\ufeffa'), {}, 'a'],
    ['cut within a character', bytes.subarray(0, 5), { truncated: true }, '数'],
    ['that ends within a character', bytes.subarray(0, 5), {}, null],
    ['cut, but wrong before the cut', new Uint8Array([0xff, 0x61]), { truncated: true }, null],
    ['with a NUL', encode('a\0b'), {}, null],
    ['of an empty file', new Uint8Array(), {}, ''],
  ])('%s', (_, input, options, text) => {
    expect(decodeText(input, options)).toBe(text);
  });
});
