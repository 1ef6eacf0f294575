/*
 * Runs mergePatch over a table of previous value, patch and expected result, then checks member
 * order, independence from the inputs and the refused names. The table freezes both inputs deeply,
 * so a merge that wrote into either of them would throw instead of passing unnoticed.
 */
import { describe, expect, test } from 'vitest';
import { freezeDeep } from './freeze.ts';
import { mergePatch } from './merge-patch.ts';

describe('an update', () => {
  test.each([
    [
      'deletes with null and adds',
      { a: { b: 1, c: 2 } },
      { a: { b: null }, d: [1] },
      { a: { c: 2 }, d: [1] },
    ],
    ['replaces lists whole', { a: [1, 2] }, { a: [{ b: null }] }, { a: [{ b: null }] }],
    ['is itself the result when it is a list', { a: 1 }, [2], [2]],
    [
      'makes an object of what was none',
      { a: 'text' },
      { a: { b: { c: null } } },
      { a: { b: {} } },
    ],
    [
      'does not take inherited members for its own',
      {},
      { toString: { a: 1 } },
      { toString: { a: 1 } },
    ],
  ])('%s', (_, previous, patch, expected) => {
    expect(mergePatch(freezeDeep(previous), freezeDeep(patch))).toEqual(expected);
  });

  test('keeps members in place and puts new ones last', () => {
    // Compared as JSON text, since toEqual ignores the order of members.
    const merged = mergePatch({ b: 1, a: 2 }, { c: 3, a: 4, b: 5 });
    expect(JSON.stringify(merged)).toBe('{"b":5,"a":4,"c":3}');
  });

  test('shares nothing with what it was made from', () => {
    const [previous, patch] = [{ kept: { a: 1 } }, { added: [{ b: 1 }] }];
    const merged = mergePatch(previous, patch) as typeof previous & typeof patch;
    merged.kept.a = 2;
    merged.added.pop();
    expect([previous, patch]).toEqual([{ kept: { a: 1 } }, { added: [{ b: 1 }] }]);
  });

  test.each(['__proto__', 'constructor', 'prototype'])('cannot reach %s', (name) => {
    // Parsed from JSON because there `__proto__` becomes a member of its own; in an object literal
    // it would set the prototype, and Object.entries would not list it.
    const patch = JSON.parse(`{"a":{"${name}":{"polluted":true}}}`);
    expect(() => mergePatch({}, patch)).toThrow('不支持的更新字段。');
  });
});
