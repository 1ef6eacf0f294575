/*
 * Feeds chunks of a chat answer to a `ResponseWriter` and compares the events that come out. Most
 * cases go through `write`, which plays a whole answer to its end and cuts random ids down to
 * their prefix, so that the expected events can be plain literals. The test for signs of life
 * drives the writer itself, on a fake clock and without ending the answer.
 */
import { describe, expect, test, vi } from 'vitest';
import type { CallPiece, ChatChunk, ChatDelta } from './chat-chunk.ts';
import { packReasoning } from './reasoning.ts';
import { ResponseWriter, type WriterOptions } from './response-writer.ts';

/** What the agent is told of an answer, without the ids that are new each time. */
function write(chunks: readonly ChatChunk[], options: Partial<WriterOptions> = {}) {
  const events: object[] = [];
  const send = (type: string, fields: object) => events.push({ type, ...fields });
  const writer = new ResponseWriter(send, { custom: new Set(), namespaces: [], ...options });
  for (const chunk of chunks) writer.chunk(chunk);
  writer.finish();
  const text = JSON.stringify(events);
  // `randomId` writes 16 hex digits by default and 32 for the response, so "msg_" with 16 digits
  // becomes "msg". The quotes in the pattern keep ids such as "b" or "ls:1" as they are. The way
  // through JSON also drops fields that are undefined.
  return JSON.parse(text.replace(/"([a-z]+)_(?:[\da-f]{32}|[\da-f]{16})"/g, '"$1"'));
}

const piece = (delta: ChatDelta): ChatChunk => ({ choices: [{ delta }] });

describe('an answer', () => {
  // Both cases must end in the same item: the pieces 想 and 一想 are joined before they are packed,
  // so they equal the thoughts that come whole.
  const reasoning = {
    type: 'reasoning',
    id: 'rs',
    summary: [],
    encrypted_content: packReasoning('想一想'),
  };
  const message = {
    type: 'message',
    id: 'msg',
    role: 'assistant',
    status: 'completed',
    content: [{ type: 'output_text', text: '你好', annotations: [] }],
  };
  const said = (delta: string) => ({
    type: 'response.output_text.delta',
    item_id: 'msg',
    output_index: 0,
    content_index: 0,
    delta,
  });

  // Empty content makes no delta, and a thinking part within the content is left out, so four
  // pieces give two deltas. An answer under `message` instead of `delta` gives one.
  test.each<[string, ChatChunk[], string[]]>([
    [
      'in pieces',
      [
        piece({ reasoning_content: '想' }),
        piece({ reasoning_content: '一想', content: '' }),
        piece({ content: '你' }),
        piece({ content: [{ type: 'thinking' }, { type: 'text', text: '好' }], tool_calls: null }),
        { choices: [], usage: { prompt_tokens: 1 } },
      ],
      ['你', '好'],
    ],
    [
      'that comes whole',
      [{ choices: [{ message: { content: '你好', reasoning_content: '想一想' } }] }],
      ['你好'],
    ],
  ])('%s is told as it comes, and once more as a whole', (_, chunks, deltas) => {
    // Sent as a last chunk without choices. It replaces the earlier usage with its single prompt
    // token instead of adding to it, and since it has no total, 9 + 5 = 14 is expected.
    const usage = {
      prompt_tokens: 9,
      prompt_tokens_details: { cached_tokens: 4 },
      completion_tokens: 5,
      completion_tokens_details: { reasoning_tokens: 3 },
    };
    // The message takes index 0 with its first text, so the thoughts get 1 although they stand
    // first in the final output.
    expect(write([...chunks, { usage }])).toEqual([
      {
        type: 'response.created',
        response: { id: 'resp', status: 'in_progress', output: [] },
      },
      {
        type: 'response.output_item.added',
        output_index: 0,
        item: { ...message, status: 'in_progress', content: [] },
      },
      ...deltas.map(said),
      { type: 'response.output_item.done', output_index: 1, item: reasoning },
      { type: 'response.output_item.done', output_index: 0, item: message },
      {
        type: 'response.completed',
        response: {
          id: 'resp',
          status: 'completed',
          output: [reasoning, message],
          usage: {
            input_tokens: 9,
            input_tokens_details: { cached_tokens: 4 },
            output_tokens: 5,
            output_tokens_details: { reasoning_tokens: 3 },
            total_tokens: 14,
          },
        },
      },
    ]);
  });
});

test('calls come back under the names that the agent knows', () => {
  // Two calls arrive interleaved. Index 1 begins first but comes out second, and its arguments
  // join to {"input":"*** x"}, of which the input is kept. The name of index 0 comes in two pieces
  // and is split at the namespace only when whole. The text of index 2 is no JSON and passes as it
  // is.
  const events = write(
    [
      piece({
        tool_calls: [{ index: 1, id: 'b', function: { name: 'patch', arguments: '{"in' } }],
      }),
      piece({ tool_calls: [{ index: 0, function: { name: 'mcp__canvas__', arguments: null } }] }),
      piece({ tool_calls: [{ index: 0, id: '', function: { name: 'create_card' } }] }),
      piece({ tool_calls: [{ index: 1, id: null, function: { arguments: 'put":"*** x"}' } }] }),
      piece({
        tool_calls: [{ index: 2, id: 'c', function: { name: 'patch', arguments: '*** y' } }],
      }),
    ],
    { custom: new Set(['patch']), namespaces: ['mcp__canvas'] },
  );
  // The first call never got an id, so "call" is what `write` leaves of a random one. Its missing
  // arguments become an empty object.
  expect(events.at(-1).response.output).toEqual([
    {
      type: 'function_call',
      id: 'fc',
      call_id: 'call',
      namespace: 'mcp__canvas',
      name: 'create_card',
      arguments: '{}',
    },
    { type: 'custom_tool_call', id: 'ctc', call_id: 'b', name: 'patch', input: '*** x' },
    { type: 'custom_tool_call', id: 'ctc', call_id: 'c', name: 'patch', input: '*** y' },
  ]);
});

describe('each call is one call, from a service that', () => {
  // The cast lets a case pass arguments as an object, as some services do; they are expected back
  // as JSON text.
  const made = (name: string, text: unknown, fields: Partial<CallPiece> = {}) =>
    piece({ tool_calls: [{ ...fields, function: { name, arguments: text as string } }] });

  // Another id at the same index begins a new call, and so does another name where there is
  // neither index nor id. A name repeated under the same id does not: its pieces join to {"d":1}.
  test.each<[string, ChatChunk[], string[][]]>([
    [
      'gives all the same index',
      [made('ls', '{}', { index: 0, id: 'a' }), made('ls', '{"d":1}', { index: 0, id: 'b' })],
      [
        ['a', 'ls', '{}'],
        ['b', 'ls', '{"d":1}'],
      ],
    ],
    [
      'gives neither index nor id',
      [made('ls', '{}'), made('cat', { f: 1 })],
      [
        ['call', 'ls', '{}'],
        ['call', 'cat', '{"f":1}'],
      ],
    ],
    [
      'repeats the name with every piece',
      [
        made('ls', '{"d"', { id: 'a' }),
        made('ls', ':1}', { id: 'a' }),
        made('ls', '', { id: 'a' }),
      ],
      [['a', 'ls', '{"d":1}']],
    ],
    [
      'begins to count again in every answer',
      [made('ls', '{}', { index: 0, id: 'ls:0' }), made('ls', '{}', { index: 1, id: 'ls:1' })],
      [
        ['call', 'ls', '{}'],
        ['ls:1', 'ls', '{}'],
      ],
    ],
  ])('%s', (_, chunks, calls) => {
    // The id "ls:0" counts as used by the conversation, so a call that brings it again gets a
    // random one, while "ls:1" is kept.
    const { output } = write(chunks, { callIds: new Set(['ls:0']) }).at(-1).response;
    expect(
      output.map((call: Record<string, string>) => [call.call_id, call.name, call.arguments]),
    ).toEqual(calls);
  });
});

// None of these chunks has text to tell. The first two reach `alive` through `delta`; the empty
// one has no choices and reaches it straight from `chunk`.
test.each<[string, ChatChunk]>([
  ['thinks', piece({ reasoning_content: '.' })],
  ['thinks in parts', piece({ content: [{ type: 'thinking', thinking: [] }] })],
  ['is waited for', {}],
])('a model that %s for long gives a sign of life each second', (_, chunk) => {
  // The fake clock must run before the writer is built, because the writer notes its starting time
  // as it is created.
  vi.useFakeTimers();
  const send = vi.fn();
  const writer = new ResponseWriter(send, { custom: new Set(), namespaces: [] });
  // Chunks come at 0, 100 and so on up to 2400 ms. Those at 1000 and 2000 find a full second gone
  // by, which makes two signs of life after the opening event.
  for (let passed = 0; passed < 2500; passed += 100) {
    writer.chunk(chunk);
    vi.advanceTimersByTime(100);
  }
  vi.useRealTimers();
  const types = send.mock.calls.map(([type]) => type);
  expect(types).toEqual(['response.created', 'response.in_progress', 'response.in_progress']);
});
