/*
 * Checks the usage figures of a turn from both ends: those read back from a stored turn, and those
 * measured while replies arrive. The measuring tests go from the timing of one reply, through the
 * sums of a thread, to the raw event stream that feeds them. Times are passed in by hand where
 * speed matters, so no test waits for a clock.
 */
import { describe, expect, test } from 'vitest';
import {
  ChatStreamUsage,
  observeChatUsage,
  observeResponsesStream,
  type UsageSample,
} from './reply-usage.ts';
import { contextUsage, savedChatMetrics } from './usage-metrics.ts';

describe('the figures of a stored turn', () => {
  const cache = { inputTokens: 100, cachedInputTokens: 0 };
  // Each figure is judged alone: a window of 0 and a duration of 99 ms are dropped while the cache
  // beside them stays. In the older form a cached count of 0 gives no figure at all.
  test.each([
    ['no turn', undefined, undefined],
    ['one without figures', { chatMetrics: {} }, undefined],
    [
      'one with some figures that make no sense',
      {
        chatMetrics: {
          context: { usedTokens: 5, windowTokens: 0 },
          cache,
          speed: { outputTokens: 4, durationMs: 99 },
        },
      },
      { cache },
    ],
    [
      'an older one',
      { status: 'completed', usage: { input_tokens: 10, cached_input_tokens: 4 } },
      { cache: { inputTokens: 10, cachedInputTokens: 4 } },
    ],
    [
      'an older one that may not have known its cache',
      { status: 'completed', usage: { input_tokens: 10, cached_input_tokens: 0 } },
      undefined,
    ],
  ])('%s', (_, turn, metrics) => {
    expect(savedChatMetrics(turn)).toEqual(metrics);
  });

  test('the context is known when the agent counted it', () => {
    const info = { last_token_usage: { total_tokens: 50 }, model_context_window: 200 };
    expect(contextUsage(info)).toEqual({ usedTokens: 50, windowTokens: 200 });
    // A window size passed as second argument takes precedence over the one the agent reported.
    expect(contextUsage(info, 400)).toEqual({ usedTokens: 50, windowTokens: 400 });
    expect(contextUsage(null)).toBeUndefined();
  });
});

describe('the speed of a reply', () => {
  const textOnly = { output: 30, textOnly: true, hasReasoning: false };
  test.each([
    ['plain text', 100, textOnly, 30],
    ['too short', 99, textOnly, undefined],
    ['with a tool call', 500, { ...textOnly, textOnly: false }, undefined],
    ['reasoning left out', 500, { ...textOnly, reasoning: 10, hasReasoning: true }, 20],
    ['reasoning of unknown length', 500, { ...textOnly, hasReasoning: true }, undefined],
  ])('%s', (_, durationMs, counts, outputTokens) => {
    const stream = new ChatStreamUsage();
    // Zero is a valid first time, since the start is kept as null until text arrives. The duration
    // runs from the first to the last text, here from 0 to `durationMs`.
    stream.text(0);
    stream.text(durationMs);
    expect(stream.finish(counts).speed).toEqual(outputTokens && { outputTokens, durationMs });
  });
});

test('a turn shows its cache only when every reply told it and the sums agree', () => {
  const usage = observeChatUsage();
  const speed = { outputTokens: 5, durationMs: 200 };
  usage.add('main', { input: 10, cached: 5 });
  usage.add('main', { input: 20, cached: 20, speed });
  // More cached than input tokens cannot be, so this thread loses its cache figure but keeps its
  // speed.
  usage.add('aside', { input: 10, cached: 11, speed });
  // A sample without a thread id is ignored.
  usage.add('', { input: 1, cached: 0 });
  const cache = { inputTokens: 30, cachedInputTokens: 25 };
  expect(usage.read('main', 30)).toEqual({ cache, speed });
  // One token more than the 30 added up means that the agent counted something not seen here, so
  // only the speed is given.
  expect(usage.read('main', 31)).toEqual({ speed });
  expect(usage.read('aside', 10)).toEqual({ speed });
  expect(usage.read('nobody', 0)).toEqual({});
});

describe('a reply that is passed on', () => {
  const completed = {
    type: 'response.completed',
    response: {
      output: [{ type: 'message', content: [{ type: 'output_text', text: '你好' }] }],
      usage: { input_tokens: 9, input_tokens_details: { cached_tokens: 3 }, output_tokens: 2 },
    },
  };

  /** Sends the events byte by byte, so that every border lies somewhere. */
  function listen(...events: unknown[]): UsageSample[] {
    const samples: UsageSample[] = [];
    const read = observeResponsesStream((sample) => samples.push(sample));
    const frames = events.map((event) => `event: x\r\ndata: ${JSON.stringify(event)}\r\n\r\n`);
    // Single bytes also split the Chinese characters and the line ends, which the reader has to
    // join again.
    for (const byte of new TextEncoder().encode(frames.join(''))) read(Uint8Array.of(byte));
    return samples;
  }

  test('is measured once, when it is complete', () => {
    const delta = { type: 'response.output_text.delta', delta: '你' };
    // The second completed event is ignored. There is no speed because a single delta makes the
    // duration 0.
    expect(listen(delta, completed, completed)).toEqual([{ input: 9, cached: 3 }]);
  });

  test('is left alone when it is something else, or endless', () => {
    const samples: UsageSample[] = [];
    const read = observeResponsesStream((sample) => samples.push(sample));
    const encoder = new TextEncoder();
    // This data is not JSON, so listening ends for good and the valid event after it yields no
    // sample.
    read(encoder.encode('data: <html>\n\n'));
    read(encoder.encode(`data: ${JSON.stringify(completed)}\n\n`));
    const endless = observeResponsesStream((sample) => samples.push(sample));
    // These 3 MiB contain no end of a frame and exceed the 2 MiB that may be pending.
    endless(new Uint8Array(3 * 1024 * 1024).fill(32));
    endless(encoder.encode(`\n\ndata: ${JSON.stringify(completed)}\n\n`));
    expect(samples).toEqual([]);
  });
});
