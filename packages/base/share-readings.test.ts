/*
 * Numbers each reading by its start, so a result tells which reading a caller was given.
 */
import { expect, test } from 'vitest';
import { shareReadings } from './share-readings.ts';

test('whoever asks during a reading shares the next one, unless an older one will do', async () => {
  const ends: (() => void)[] = [];
  const read = shareReadings(() => {
    const number = ends.length + 1;
    return new Promise<number>((resolve) => ends.push(() => resolve(number)));
  });
  const first = read();
  // Lets the first reading begin; calls made before that would share it.
  await Promise.resolve();
  const [late, alsoLate] = [read(), read()];
  // Content with an old answer, yet it joins the reading that is still waiting for its turn.
  const content = read({ maxAgeMs: 60_000 });
  expect(ends).toHaveLength(1);
  ends[0]?.();
  expect(await first).toBe(1);
  await expect.poll(() => ends.length).toBe(2);
  ends[1]?.();
  expect(await Promise.all([late, alsoLate, content])).toEqual([2, 2, 2]);
  expect(await read({ maxAgeMs: 60_000 })).toBe(2);
  expect(ends).toHaveLength(2);
});

test('a failure is not kept', async () => {
  let attempts = 0;
  const read = shareReadings(async () => {
    if (++attempts === 1) throw new Error('busy');
    return attempts;
  });
  await expect(read()).rejects.toThrow('busy');
  // A failed reading counts as infinitely old, so even a generous age starts another.
  expect(await read({ maxAgeMs: 60_000 })).toBe(2);
});
