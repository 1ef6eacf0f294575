/*
 * Drives real readings through a thread and checks that a failed, oversized or aborted one does
 * not spoil those queued behind it. Each test makes its own reader, which the hook stops
 * afterwards.
 */
import { afterEach, expect, test } from 'vitest';
import { createPdf } from './fixture.ts';
import { ThreadedReader } from './threaded-reader.ts';

let reader: ThreadedReader;
afterEach(() => reader.stop());

const kind = 'pdf';
const paper = { kind, bytes: createPdf(['Text']) } as const;
const text = '<!-- page 1 -->\nText\n';
const longPaper = { kind, bytes: createPdf(Array(5000).fill('Text')) } as const;

test('a document that cannot be read does not hold up the others', async () => {
  reader = new ThreadedReader();
  const broken = reader.read({ kind, bytes: Buffer.from('%PDF-') });
  const whole = reader.read(paper);
  await expect(broken).rejects.toMatchObject({ code: 'E_DOCUMENT' });
  expect(await whole).toMatchObject({ text });
});

test('a document that takes too much memory fails alone', async () => {
  reader = new ThreadedReader({ memoryLimit: 2 ** 26 });
  // The page holds 256 MiB of spaces, four times the 64 MiB that the reader allows.
  const bomb = createPdf([Buffer.alloc(2 ** 28, ' ')]);
  const reading = reader.read({ kind, bytes: bomb });
  const next = reader.read(paper);
  await expect(reading).rejects.toMatchObject({ code: 'L_RESOURCE_LIMIT' });
  expect(await next).toMatchObject({ text });
});

test('a reading ends when it is aborted, and all end with the reader', async () => {
  reader = new ThreadedReader();
  const abort = new AbortController();
  const reason = new Error('enough');
  const aborted = reader.read(longPaper, { signal: abort.signal });
  // The rejection must be this very error, because the reason of the signal is thrown on
  // unchanged.
  setTimeout(() => abort.abort(reason), 100);
  await expect(aborted).rejects.toBe(reason);
  // The first is being read and the second still waits in the queue; both took the stop signal
  // when they were asked for.
  const stopped = [reader.read(longPaper), reader.read(paper)];
  setTimeout(() => reader.stop(), 100);
  const results = await Promise.allSettled(stopped);
  expect(results).toMatchObject([
    { reason: { code: 'E_STOPPED' } },
    { reason: { code: 'E_STOPPED' } },
  ]);
  // Stopping put a fresh signal in place, so a later reading is not ended by the old one.
  expect(await reader.read(paper)).toMatchObject({ text });
});
