/*
 * Checks the order of results, the limit and the behaviour after a failure, using short timers so
 * that tasks overlap.
 */
import { expect, test } from 'vitest';
import { runLimited } from './run-limited.ts';

const later = () => new Promise((resolve) => setTimeout(resolve, 1));

test('results keep the order of the items, and few tasks run at once', async () => {
  let running = 0;
  let most = 0;
  const double = async (item: number) => {
    most = Math.max(most, ++running);
    // Item 1 waits four turns and item 5 none, so results stored by order of completion would come
    // out wrong.
    for (let turn = item; turn < 5; turn++) await later(); // the first items take longest
    running--;
    return item * 2;
  };
  expect(await runLimited([1, 2, 3, 4, 5], double, { limit: 2 })).toEqual([2, 4, 6, 8, 10]);
  expect(most).toBe(2);
  expect(await runLimited([], double, { limit: 2 })).toEqual([]);
});

test('after a failure nothing new begins, and nothing goes on behind the back of the caller', async () => {
  const seen: string[] = [];
  const task = async (item: number) => {
    seen.push(`${item} begins`);
    if (item === 2) throw new Error('broken');
    await later();
    seen.push(`${item} ends`);
  };
  await expect(runLimited([1, 2, 3, 4], task, { limit: 2 })).rejects.toThrow('broken');
  // Item 1 still ends before the call rejects, and its worker then stops without starting 3.
  expect(seen).toEqual(['1 begins', '2 begins', '1 ends']);
});
