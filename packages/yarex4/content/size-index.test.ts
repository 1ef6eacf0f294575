/*
 * Runs the size index over a walk that reads a changeable map and counts its own runs.
 */
import { expect, test } from 'vitest';
import { createSizeIndex } from './size-index.ts';

test('many searches share one walk, but none that began before they were asked for', async () => {
  const places = new Map([['a', 1]]);
  let walks = 0;
  const findBySize = createSizeIndex(async (visit) => {
    walks++;
    for (const [place, size] of places) visit(place, size);
    await null;
  });
  const first = Promise.all([1, 2].map(findBySize));
  await null; // the first walk has passed
  places.set('b', 2);
  // The first walk missed `b`, so these three calls must share a second one.
  const later = Promise.all([2, 1, 2].map(findBySize));
  expect([await first, await later, walks]).toEqual([[['a'], []], [['b'], ['a'], ['b']], 2]);
});
