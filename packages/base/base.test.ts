/*
 * Checks the ordering, the map, the serial queue and the line splitter of this folder against
 * small cases. The ordering is compared with an independent one built from encoded bytes, the map
 * and the queue with the exact state or sequence they must leave, and the splitter with streams
 * cut into tiny chunks.
 */
import { describe, expect, test } from 'vitest';
import { byteOrder } from './byte-order.ts';
import { LruMap } from './lru-map.ts';
import { createSerialQueue } from './serial-queue.ts';
import { splitLines } from './split-lines.ts';

// These run in Node.js and in the browser: whatever stands in this folder serves both.

test('texts sort by their UTF-8 bytes', () => {
  // Two hex digits for each byte make comparing these strings the same as comparing the bytes.
  // `hex` is declared below, which works because `bytes` first runs after both exist.
  const bytes = (text: string) => Array.from(new TextEncoder().encode(text), hex).join('');
  const hex = (byte: number) => byte.toString(16).padStart(2, '0');
  const texts = ['', 'a', 'a-b', 'a/b', 'Z', 'é', '中', '\ue000', '\uffee', '😀', '😀a', '𠀀'];
  for (const a of texts) {
    for (const b of texts) {
      const expected = bytes(a) < bytes(b) ? -1 : bytes(a) > bytes(b) ? 1 : 0;
      expect(Math.sign(byteOrder(a, b)), `${a} and ${b}`).toBe(expected);
    }
  }
});

test('the map forgets what was used longest ago', () => {
  const map = new LruMap<string, number>(2);
  map.set('a', 1);
  map.set('b', 2);
  // Reading 'a' makes 'b' the oldest, so the third entry pushes out 'b'.
  map.get('a');
  map.set('c', 3);
  expect([map.get('a'), map.get('b'), map.get('c')]).toEqual([1, undefined, 3]);
});

test('a failed task does not hold up the next, and tasks never overlap', async () => {
  const enqueue = createSerialQueue();
  const seen: string[] = [];
  const task = (name: string) => async () => {
    seen.push(`${name} begins`);
    await new Promise((resolve) => setTimeout(resolve, 1));
    seen.push(`${name} ends`);
    // Throws only after its end is noted, so the failure shows in the outcome and not in `seen`.
    if (name === 'first') throw new Error(name);
  };
  await Promise.allSettled([enqueue(task('first')), enqueue(task('second'))]);
  expect(seen).toEqual(['first begins', 'first ends', 'second begins', 'second ends']);
});

describe('lines of a stream', () => {
  test.each([
    ['a character cut in two', '一\n二\n', 1, ['一', '二']],
    ['a last line without its end, and an empty one', 'a\n\nb', 2, ['a', '', 'b']],
    ['nothing', '', 1, []],
  ])('%s', async (_, text, chunkSize, expected) => {
    async function* chunks() {
      const bytes = new TextEncoder().encode(text);
      for (let at = 0; at < bytes.length; at += chunkSize) yield bytes.slice(at, at + chunkSize);
    }
    expect(await Array.fromAsync(splitLines(chunks()))).toEqual(expected);
  });
});
