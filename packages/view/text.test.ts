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
  const bytes = Buffer.from('数据');
  test.each([
    ['whole', bytes, {}, '数据'],
    ['behind a byte-order mark', Buffer.from('\ufeffa'), {}, 'a'],
    ['cut within a character', bytes.subarray(0, 5), { truncated: true }, '数'],
    ['that ends within a character', bytes.subarray(0, 5), {}, null],
    ['cut, but wrong before the cut', Buffer.from([0xff, 0x61]), { truncated: true }, null],
    ['with a NUL', Buffer.from('a\0b'), {}, null],
    ['of an empty file', Buffer.alloc(0), {}, ''],
  ])('%s', (_, input, options, text) => {
    expect(decodeText(input, options)).toBe(text);
  });
});
