/*
 * Drives `PacedWriter` with outputs whose `write` callback the test controls, to show what is
 * merged, what waits and what is skipped.
 */
import { Writable } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { PacedWriter } from './paced-writer.ts';

test('a reader that is slow gets the news as it is by then', async () => {
  const read: string[] = [];
  let take = () => {};
  // With a mark of 1 a single character fills the buffer, so `write` returns false and the writer
  // waits for `drain` until `take` is called.
  const output = new Writable({
    highWaterMark: 1,
    write(text, _, done) {
      read.push(`${text}`);
      take = done;
    },
  });
  const writer = new PacedWriter(output);
  let count = 0;
  for (let change = 0; change < 100; change++) {
    count++;
    writer.plan('count', () => `${count}`);
    await nextTurn();
  }
  writer.plan('other', async () => 'other');
  // The first text was made at once, with `count` at 1; the 99 later plans share one key and
  // become '100'.
  expect(read).toEqual(['1']);
  for (const _ of 'xxx') {
    take();
    await nextTurn();
  }
  expect(read).toEqual(['1', '100', 'other']);
});

test('what cannot be made is left out', async () => {
  const read: string[] = [];
  const output = new Writable({
    write(text, _, done) {
      read.push(`${text}`);
      done();
    },
  });
  const writer = new PacedWriter(output);
  // The rejection turns into an empty text, which is not written, and the loop goes on to 'b'.
  writer.plan('a', () => Promise.reject(new Error('gone')));
  writer.plan('b', () => 'b');
  await nextTurn();
  expect(read).toEqual(['b']);
});
