/*
 * Feeds the same text to the frame splitter in chunks of several sizes and expects the same frames
 * each time, then checks how a single frame is read.
 */
import { describe, expect, test } from 'vitest';
import { eventFrame, events } from './event-stream.ts';

describe('the frames of an event stream', () => {
  const long = `data: ${'长'.repeat(50)}`;
  test.each<[string, string, string[]]>([
    ['one event after another', 'data: 一\n\ndata: 二\n\n', ['data: 一', 'data: 二']],
    ['other line ends', 'event: a\r\ndata: 1\r\n\r\n: b\n\r\n', ['event: a\r\ndata: 1', ': b']],
    ['a long event between short ones', `:\n\n${long}\n\n:\n\n`, [':', long, ':']],
    ['a last event without its end', 'data: 1\n\ndata: 二\n', ['data: 1', 'data: 二\n']],
    ['nothing but line ends', '\n', []],
  ])('%s, wherever the stream is cut', async (_, text, frames) => {
    const bytes = new TextEncoder().encode(text);
    // Size 1 cuts inside the three-byte characters and inside a blank line written as \r\n\r\n;
    // the last size hands over everything in one chunk.
    for (const size of [1, 2, 3, 7, bytes.length]) {
      async function* chunks() {
        for (let at = 0; at < bytes.length; at += size) yield bytes.slice(at, at + size);
      }
      expect(await Array.fromAsync(events(chunks()))).toEqual(frames);
    }
  });

  // One space after the colon belongs to the format and goes, a second one is data: 'data:  3'
  // gives ' 3'.
  test.each([
    ['event: a\ndata: 1\r\ndata:2\ndata:  3', { data: '1\n2\n 3', isUnexpected: false }],
    [': ping\n\nretry: 5\nid\ndata', { data: '', isUnexpected: false }],
    ['<p>Not found</p>\nid: 5', { data: '', isUnexpected: true }],
  ])('%j is told from what is no event', (frame, read) => {
    expect(eventFrame(frame)).toEqual(read);
  });
});
