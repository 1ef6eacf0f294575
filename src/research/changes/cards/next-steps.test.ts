/*
 * Checks that `normalizeCardNext` trims titles and splits steps into two lists of the same order,
 * and that it refuses malformed input.
 */
import { expect, test } from 'vitest';
import { normalizeCardNext } from './next-steps.ts';

test('next steps have a role and a title', () => {
  const steps = [
    { kind: 'question', title: ' Why? ' },
    { kind: 'experiment', title: 'Try' },
  ] as const;
  expect(normalizeCardNext(steps)).toEqual({
    titles: ['Why?', 'Try'],
    kinds: ['question', 'experiment'],
  });
  // One step that is no object, one with an unknown kind, one with a blank title.
  for (const step of [null, { kind: 'idea', title: 'A' }, { kind: 'question', title: ' ' }]) {
    expect(() => normalizeCardNext([step] as never)).toThrow('下一步需要合法的卡片角色与标题。');
  }
  expect(() => normalizeCardNext('question' as never)).toThrow('next 需要是数组。');
});
