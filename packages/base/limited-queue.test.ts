/*
 * Holds tasks open with promises that the test settles itself, so it decides when a place becomes
 * free.
 */
import { expect, test } from 'vitest';
import { createLimitedQueue } from './limited-queue.ts';

test('few tasks run at once, and the next begins also after a failed one', async () => {
  const enqueue = createLimitedQueue(2);
  const begun: string[] = [];
  const gates = new Map(['a', 'b', 'c', 'd'].map((name) => [name, Promise.withResolvers<void>()]));
  const results = Array.from(gates, ([name, gate]) =>
    enqueue(() => {
      begun.push(name);
      return gate.promise;
    }),
  );
  // The first two begin within the call itself, without a wait.
  expect(begun).toEqual(['a', 'b']);
  gates.get('b')?.reject(new Error('broken'));
  await expect(results[1]).rejects.toThrow('broken');
  expect(begun).toEqual(['a', 'b', 'c']);
  // Settling 'b' again changes nothing; 'a' and 'c' make room for 'd'.
  for (const gate of gates.values()) gate.resolve();
  await results[3];
  expect(begun).toEqual(['a', 'b', 'c', 'd']);
});
