/*
 * Checks how a request of the agent is rewritten for a chat service, through `chatRequest` alone.
 * The small builders below make input items and expected calls, so that each case shows just what
 * matters to it. The cases cover the order and merging of messages, the treatment of images, and
 * the naming of tools.
 */
import { describe, expect, test } from 'vitest';
import type { ResponsesItem } from './messages.ts';
import { packReasoning } from './reasoning.ts';
import { chatRequest } from './request.ts';

/**
 * Leaves out `type` on purpose of the case: an item with only a role must still be read as a
 * message.
 */
const user = (content: ResponsesItem['content']): ResponsesItem => ({ role: 'user', content });
const reply = (text: string): ResponsesItem => ({
  type: 'message',
  role: 'assistant',
  content: [{ type: 'output_text', text }],
});
const developer = (text: string): ResponsesItem => ({ role: 'developer', content: text });
/**
 * Takes the sealed text as it stands, so a case can pass either the result of `packReasoning` or
 * the reasoning of another service.
 */
const thought = (encrypted_content: string): ResponsesItem => ({
  type: 'reasoning',
  encrypted_content,
});
/**
 * `fields` comes last and may replace the type too, which is how a case makes a custom tool call
 * from it.
 */
const call = (call_id: string, fields: Partial<ResponsesItem> = {}): ResponsesItem => ({
  type: 'function_call',
  call_id,
  name: 'ls',
  ...fields,
});
const output = (call_id: string, said: ResponsesItem['output']): ResponsesItem => ({
  type: 'function_call_output',
  call_id,
  output: said,
});
/**
 * The expected form of a call in a chat message. The default `{}` is also what unreadable
 * arguments are replaced with.
 */
const called = (id: string, name = 'ls', text = '{}') => ({
  id,
  type: 'function',
  function: { name, arguments: text },
});

describe('a conversation becomes a chat', () => {
  // Each row holds a title, the items that go in and the messages that must come out, in full and
  // in order.
  test.each<[string, ResponsesItem[], object[]]>([
    [
      'instructions stand at the beginning, later ones where they were given',
      [developer('Be brief.'), user('Hi'), developer('Now plan.')],
      [
        { role: 'system', content: 'Help.\n\nBe brief.' },
        { role: 'user', content: 'Hi' },
        { role: 'user', content: '<developer>\nNow plan.\n</developer>' },
      ],
    ],
    [
      'thoughts go with the reply that they led to, and its calls too',
      [
        thought(packReasoning('先看 😀')),
        reply('Let me'),
        reply('look.'),
        call('1', { namespace: 'mcp__canvas', name: 'read', arguments: '{"id":1}' }),
        call('2', { type: 'custom_tool_call', name: 'patch', input: '*** "x"' }),
        output('1', 'a card'),
        output('2', [{ text: 'one' }, { type: 'input_image', image_url: 'data:' }]),
        reply('Done.'),
      ],
      [
        { role: 'system', content: 'Help.' },
        {
          role: 'assistant',
          content: 'Let me\nlook.',
          reasoning_content: '先看 😀',
          tool_calls: [
            called('1', 'mcp__canvas__read', '{"id":1}'),
            called('2', 'patch', '{"input":"*** \\"x\\""}'),
          ],
        },
        { role: 'tool', tool_call_id: '1', content: 'a card' },
        { role: 'tool', tool_call_id: '2', content: 'one\n[图片已省略]' },
        { role: 'assistant', content: 'Done.' },
      ],
    ],
    [
      'what a service could not read is dropped: sealed thoughts of another, half a call',
      [
        thought(packReasoning('mine')),
        thought('gAAAA'),
        call('1', { arguments: '{"cut' }),
        output('1', { content: 'out' }),
        { type: 'web_search_call' },
      ],
      [
        { role: 'system', content: 'Help.' },
        { role: 'assistant', content: null, tool_calls: [called('1')] },
        { role: 'tool', tool_call_id: '1', content: 'out' },
      ],
    ],
  ])('%s', (_, input, messages) => {
    // The instructions are the same for every row, so each expected list begins with a system
    // message that starts with "Help."
    expect(chatRequest({ instructions: 'Help.', input }).request.messages).toEqual(messages);
  });
});

describe('images', () => {
  const image = { type: 'input_image', image_url: 'data:image/png;base64,AA', detail: 'high' };
  // The last part is an image without an address. It vanishes where images are shown, but leaves a
  // placeholder where the message becomes text.
  const content = [{ type: 'input_text', text: 'Look:' }, image, { type: 'input_image' }];
  const shown = [
    { type: 'text', text: 'Look:' },
    { type: 'image_url', image_url: { url: image.image_url, detail: 'high' } },
  ];
  // One line for each of the three parts, joined by line breaks: the text, then a placeholder for
  // both image parts.
  const told = 'Look:\n[图片已省略]\n[图片已省略]';
  // The columns are title, content, `stripImages`, expected content and expected `hasImages`. The
  // last one matters because a refused request is tried again without images only if it had some.
  test.each([
    ['are shown', content, false, shown, true],
    ['are left out where the model cannot see', content, true, told, false],
    [
      'that lead nowhere are none',
      [{ type: 'image_url', image_url: {} }],
      false,
      '[图片已省略]',
      false,
    ],
  ])('%s', (_, said, stripImages, seen, hasImages) => {
    // No instructions are given, so the user message must be the only one: `toMatchObject` allows
    // extra keys in objects but compares the length of arrays.
    expect(chatRequest({ input: [user(said)] }, { stripImages })).toMatchObject({
      request: { messages: [{ role: 'user', content: seen }] },
      hasImages,
    });
  });
});

// The list mixes a plain function, a namespace with a function and a custom tool in it, and a
// hosted tool. The first three come out as functions, with the namespace put before the name, and
// the hosted one is dropped.
test('tools are offered by one name each, as functions', () => {
  const parameters = { type: 'object', properties: { id: { type: 'string' } } };
  const tools = [
    { type: 'function', name: 'ls', strict: false },
    {
      type: 'namespace',
      name: 'mcp__canvas',
      tools: [
        { type: 'function', name: 'read', description: 'Reads a card', parameters },
        { type: 'custom', name: 'draw' },
      ],
    },
    { type: 'web_search', name: 'web_search' },
  ];
  // No input is given, so `messages` is empty and the comparison is about the other fields.
  // `max_output_tokens` must come back as `max_tokens`.
  const { request, custom, namespaces } = chatRequest({ model: 'm', tools, max_output_tokens: 9 });
  expect(request).toEqual({
    model: 'm',
    messages: [],
    stream: true,
    stream_options: { include_usage: true },
    tools: [
      tool('ls', '', { type: 'object', properties: {} }),
      tool('mcp__canvas__read', 'Reads a card', parameters),
      tool('mcp__canvas__draw', '把完整输入原样放进 input 字段。', {
        type: 'object',
        properties: { input: { type: 'string' } },
        required: ['input'],
      }),
    ],
    tool_choice: 'auto',
    max_tokens: 9,
  });
  // Custom tools are remembered by their flat name, `mcp__canvas__draw` rather than `draw`, which
  // is the name the service will call them by.
  expect([[...custom], namespaces]).toEqual([['mcp__canvas__draw'], ['mcp__canvas']]);
  const hosted = [{ type: 'web_search', name: 'web_search' }];
  // With hosted tools alone nothing is left to offer, and the key must be missing altogether.
  // Looking at the keys also catches an empty list or an undefined value.
  expect(Object.keys(chatRequest({ tools: hosted }).request)).not.toContain('tools');
});

/**
 * The expected form of an offered tool. A tool without a description is expected with an empty
 * one.
 */
function tool(name: string, description: string, parameters: object) {
  return { type: 'function', function: { name, description, parameters } };
}
