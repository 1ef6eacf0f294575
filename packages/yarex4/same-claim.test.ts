/*
 * Checks which reference keys `linkedKeys` finds in a text, and when `sameClaim` takes two
 * versions of a card for the same claim. The second rests on the first: only references that the
 * text links to are compared.
 */
import { describe, expect, test } from 'vitest';
import { currentOf, fileOf, idOf, type References, recordOf } from './check/fixture.ts';
import { linkedKeys } from './linked-keys.ts';
import { sameClaim } from './same-claim.ts';

describe('a text links to', () => {
  // Keys come in the order of the text and with repeats, as in `b a b`; `sameClaim` is what sorts
  // them and drops duplicates.
  test.each([
    [
      'links and images, in its order',
      '![](yarex:ref/b) [x](yarex:ref/a) [x](yarex:ref/b)',
      'b a b',
    ],
    [
      'what stands in tables, lists and quotes',
      '> - **[x](yarex:ref/a)**\n\n|[x](yarex:ref/b)|\n|-|',
      'a b',
    ],
    ['what a definition names', '[x][it]\n\n[it]: <yarex:ref/a> "它"', 'a'],
    [
      'nothing in code, and nothing elsewhere',
      '`[x](yarex:ref/a)` [x](https://a.b/yarex:ref/b)',
      '',
    ],
    ['nothing when no reader could show it', `${'>'.repeat(100_000)}[x](yarex:ref/a)`, ''],
  ])('%s', (_, content, keys) => {
    expect(linkedKeys({ body: { content } }).join(' ')).toBe(keys);
  });

  // The empty `content` does not count as the first: `brief` gives `a`, and `b` from `reasoning`
  // is left out.
  test('the first of its texts counts', () => {
    const body = { content: '', brief: '[x](yarex:ref/a)', reasoning: '[x](yarex:ref/b)' };
    expect(linkedKeys({ body })).toEqual(['a']);
  });
});

describe('a card claims', () => {
  const body = { title: '主张', content: '如[图](yarex:ref/a)所示', role: 'hypothesis' };
  const refs: References = { a: ['mention', fileOf(1)] };
  const claim = recordOf(1, 'card', body, refs);

  // Key `b` is ignored since the content links to `a` alone. Without its reference, `a` is
  // compared as a bare key, which differs from one with a target.
  test.each([
    ['the same with other tags', { ...body, tags: ['新'] }, refs, true],
    ['the same of a file that moved', body, { a: ['mention', fileOf(1, { path: 'b.png' })] }, true],
    ['the same with more references', body, { ...refs, b: ['mention', currentOf(2)] }, true],
    ['something else in another scope', { ...body, scope: '小样本' }, refs, false],
    ['something else of another file', body, { a: ['mention', fileOf(2)] }, false],
    ['something else without the file', body, {}, false],
  ] as [string, object, References, boolean][])('%s', (_, changed, references, same) => {
    expect(sameClaim(claim, recordOf(1, 'card', changed, references))).toBe(same);
  });

  // Equal bodies and references do not suffice, the ids must match too.
  test('its own', () => {
    expect(sameClaim(claim, { ...claim, id: idOf(2) })).toBe(false);
  });
});
