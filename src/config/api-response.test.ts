/*
 * Checks that `readApiJson` gives up on an endless body, and that leaving its loop early cancels
 * the stream.
 */
import { expect, test } from 'vitest';
import { readApiJson } from './api-response.ts';

test('an answer without end is broken off', async () => {
  let isCancelled = false;
  const endless = new ReadableStream({
    // Chunks of 1 MiB: the 65th passes the limit of 64 MiB.
    pull: (stream) => stream.enqueue(new Uint8Array(1024 * 1024)),
    cancel() {
      isCancelled = true;
    },
  });
  await expect(readApiJson(new Response(endless))).rejects.toMatchObject({ reason: 'body' });
  expect(isCancelled).toBe(true);
});
