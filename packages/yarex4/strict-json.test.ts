/*
 * Feeds texts and raw bytes to `parseJson` and compares the outcome with `JSON.parse`, with a
 * value in which a part became null, or with the expected failure.
 */
import { describe, expect, test } from 'vitest';
import { parseJson } from './strict-json.ts';

const read = (text: string) => parseJson(new TextEncoder().encode(text));
/**
 * `nested(2, '0')` gives `[[0]]`. An empty innermost array holds no value to scan, so 129 brackets
 * pass when empty, but only 128 around a number.
 */
const nested = (depth: number, inner = '') => '['.repeat(depth) + inner + ']'.repeat(depth);
/**
 * The index counts from zero: in `[1,]` the closing bracket at 3 stands where a value must begin.
 */
const position = (index: number) => ({ code: 'E_JSON', message: `JSON 无效，位置 ${index}。` });

describe('JSON that means one thing only is read', () => {
  test.each([
    [' {"b": 1, "2": [true, null, -0, 1E+2, 0.5e-3], "a": {}}\r\n\t'],
    ['"\\ud83d\\ude00 \\u0061 \\"\\\\ 中文"'],
    ['{"a": {"a": 1}, "A": 1, "": 2, "__proto__": 3}'],
    [nested(129)],
    [nested(128, '0')],
  ])('%.60s', (text) => {
    expect(read(text)).toEqual(JSON.parse(text));
  });
});

test.each([
  ['{"a": {"b": [1, "}"], "c": 2}, "b": 3}', { a: { b: null, c: 2 }, b: 3 }],
  ['{"x": {"a": {"b": 1}}, "a": {"x": {"b": 1}}}', { x: { a: { b: 1 } }, a: { x: { b: 1 } } }],
  ['[{"a": {"b": 1}}]', [{ a: { b: 1 } }]],
  ['{"a": [{"b": 1}]}', { a: [{ b: 1 }] }],
])('a value may be left out: %s', (text, rest) => {
  const bytes = new TextEncoder().encode(text);
  // The keys form one path from the root, and an array breaks it, so the last two cases come back
  // whole.
  expect(parseJson(bytes, { without: ['a', 'b'] })).toEqual(rest);
});

describe('everything else is refused', () => {
  test.each([
    ['{"a":1,"a":2}', { code: 'E_JSON', message: 'JSON 字段重复：a' }],
    ['[{"a":1,"\\u0061":2}]', { code: 'E_JSON', message: 'JSON 字段重复：a' }],
    ['\ufeff{}', { code: 'E_JSON', message: 'JSON 不得包含 BOM。' }],
    [nested(130), { code: 'L_RESOURCE_LIMIT', message: 'JSON 嵌套超过本实现的 128 层限制。' }],
    [nested(129, '0'), { code: 'L_RESOURCE_LIMIT' }],
    [nested(1_000_000), { code: 'L_RESOURCE_LIMIT' }],
    ['"\\ud800"', position(8)],
    ['["\\udc00\\ud800"]', position(15)],
    ['"a\nb"', position(5)],
    ['"\\x"  ', position(4)],
    ['"abc', position(4)],
    ['"abc\\"', position(6)],
    ['', position(0)],
    ['[1,]', position(3)],
    ['{"a":1,}', position(7)],
    ['{"a" 1}', position(5)],
    ['{a:1}', position(1)],
    ['[1 2]', position(3)],
    ['01', position(1)],
    ['1.', position(1)],
    ['NaN', position(0)],
    ['-1e400', position(0)],
    ['{} {}', position(3)],
    ['\u00a0{}', position(0)],
  ])('%.40s', (text, expected) => {
    // Only the members given are compared, so a row may name the code alone.
    expect(() => read(text)).toThrow(expect.objectContaining(expected));
  });

  // Given as bytes, because `TextEncoder` produces nothing but valid UTF-8.
  test.each([
    ['a stray byte', [0xff]],
    ['an overlong form', [0x22, 0xc0, 0xa2, 0x22]],
    ['an encoded surrogate', [0x22, 0xed, 0xa0, 0x80, 0x22]],
    ['a character cut off', [0x22, 0xe4, 0xb8]],
  ])('%s is no UTF-8', (_, bytes) => {
    const expected = { code: 'E_JSON', message: 'JSON 不是有效 UTF-8。' };
    expect(() => parseJson(new Uint8Array(bytes))).toThrow(expect.objectContaining(expected));
    // All calls share one decoder: bytes of a character cut off must not leak into the next text.
    expect(read('"中"')).toBe('中');
  });
});
