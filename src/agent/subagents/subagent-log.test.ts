/*
 * Checks what view of a subagent is made from its session log, with small logs built in memory.
 * The helpers write records as JSON lines and `read` joins them into bytes, so that parsing,
 * finding where the agent's own work begins and building the view all run together. Each log opens
 * with a `session_meta` record, since the beginning of the work and the prefix of the ids are
 * derived from it. That record has position 0, so the order of the lines decides ids such as `w1`
 * and `m2`.
 */
import { describe, expect, test } from 'vitest';
import { subagentView } from './subagent-log.ts';

const time = '2026-01-01T00:00:00.000Z';
/**
 * Members in `more` stand beside the payload, not in it, which is where `ordinal` is looked for.
 */
const record = (type: string, payload: object, more: object = {}) =>
  JSON.stringify({ timestamp: time, type, payload, ...more });
const event = (type: string, payload: object = {}) => record('event_msg', { type, ...payload });
const item = (type: string, payload: object) => record('response_item', { type, ...payload });
const text = (text: string) => [{ type: 'output_text', text }];
const says = (said: string) => item('message', { role: 'assistant', content: text(said) });
const asks = (said: string) => item('message', { role: 'user', content: text(said) });
/**
 * The last twelve characters of this id, `0123456789ab`, become the prefix of the ids of messages
 * and activities.
 */
const meta = (payload: object) =>
  record('session_meta', { id: 'a-thread-0123456789ab', ...payload });
const read = (...lines: string[]) => subagentView(Buffer.from(lines.join('\n')));

/**
 * With `v1` the work begins at this very record, so the tests that use it need no `task_started`
 * to have their lines counted.
 */
const first = meta({ multi_agent_version: 'v1' });

describe('what an agent inherited from its parent is not its own work', () => {
  const inherited = [event('task_started'), says('I am the parent.')];
  const own = [event('task_started'), says('I am the child.')];
  const address = { recipient: '/main/child', content: text('Message Type: NEW_TASK\nCount') };
  // The first log names ordinal 3, which is the child's `task_started` after the parent's records
  // 1 and 2. In the second, the parent's second `task_started` is at first taken for the
  // beginning, with certainty 1; the message addressed to `/main/child` has certainty 2 and
  // replaces the work gathered so far, and the parent's words with it. The third has nothing but
  // the second `task_started` to go by.
  test.each([
    [
      'by the number of its first record',
      [
        record('session_meta', { subagent_history_start_ordinal: 3 }, { ordinal: 0 }),
        ...[...inherited, ...own].map((line, index) =>
          JSON.stringify({ ...JSON.parse(line), ordinal: index + 1 }),
        ),
      ],
    ],
    [
      'by the task that it is given',
      [
        meta({ agent_path: '/main/child' }),
        ...inherited,
        ...inherited,
        event('task_started'),
        item('agent_message', address),
        ...own,
      ],
    ],
    ['by its own beginning', [meta({}), ...inherited, ...own]],
  ])('told apart %s', async (_, lines) => {
    const { messages } = await read(...lines);
    expect(messages.map((message) => message.text)).toEqual(['I am the child.']);
  });

  // A single `task_started` may still be the parent's, so no work has begun. The view is then that
  // of empty work, and its start is the timestamp in the payload of the meta record.
  test('and may be all there is yet', async () => {
    expect(await read(meta({ timestamp: time }), ...inherited)).toMatchObject({
      status: 'running',
      startedAt: time,
      messages: [],
      timeline: [],
    });
  });
});

// An error told earlier outlasts a `task_complete` that brings none, while a new `task_started`
// clears both the error and the end.
test.each([
  ['is at work', [event('task_started')], { status: 'running', error: null, finishedAt: null }],
  ['is done', [event('task_complete')], { status: 'completed', error: null, finishedAt: time }],
  [
    'failed',
    [event('task_complete', { error: { message: 'No' } })],
    { status: 'failed', error: 'No' },
  ],
  [
    'failed without a word',
    [event('task_complete', { error: {} })],
    { status: 'failed', error: '子任务失败。' },
  ],
  [
    'failed before it ended',
    [event('error', { message: 'No' }), event('task_complete')],
    { status: 'failed', error: 'No' },
  ],
  ['was stopped', [event('turn_aborted')], { status: 'stopped', finishedAt: time }],
  [
    'was given more to do',
    [event('error'), event('task_started')],
    { status: 'running', error: null, finishedAt: null },
  ],
])('an agent that %s', async (_, lines, state) => {
  expect(await read(first, ...lines)).toMatchObject(state);
});

describe('the task of an agent', () => {
  // All of this is cut off before the task is read. What remains in the row with the sealed part
  // is empty, and an empty task counts as null.
  const header = 'Message Type: NEW_TASK\nTask name: /main/child\nSender: /main\nPayload:\n';
  const address = (...content: object[]) =>
    item('agent_message', { recipient: '/main/child', content });
  // A sealed part is known by its form: 140 characters of the base64 alphabet are dropped, as at
  // least 80 are needed, whereas the five of `Count` are taken as plain text.
  test.each([
    ['is the first that it is told', [asks(' Count '), asks('Once more')], 'Count'],
    ['is not what Codex tells it', [asks('<environment_context>'), asks('Count')], 'Count'],
    ['comes without its address', [address({ text: `${header}Count` })], 'Count'],
    ['had a short address once', [address({ text: 'Message Type: NEW_TASK Count' })], 'Count'],
    [
      'may be sealed',
      [address({ text: header }, { encrypted_content: 'gAAAAAB'.repeat(20) })],
      null,
    ],
    ['may seem so', [address({ text: header }, { encrypted_content: 'Count' })], 'Count'],
  ])('%s', async (_, lines, task) => {
    // The path and `v1` serve different rows: user messages count because `v1` starts the work at
    // once, and an addressed message starts it anew, then is itself read for the task.
    expect(
      (await read(meta({ agent_path: '/main/child', multi_agent_version: 'v1' }), ...lines)).task,
    ).toBe(task);
  });
});

describe('of what an agent does one sees', () => {
  const id = '0123456789ab.call';
  const call_id = 'call';
  const runs = item('function_call', {
    call_id,
    name: 'exec_command',
    arguments: '{"cmd":"make"}',
  });
  const replies = (output: unknown) => item('function_call_output', { call_id, output });
  const command = { id, type: 'command_execution', command: 'make' };
  // The namespace keeps this call from becoming an activity, so the one expected comes from the
  // record of its end.
  const asksServer = item('function_call', {
    call_id,
    namespace: 'mcp__canvas',
    name: 'look',
    arguments: '{}',
  });
  const invocation = { server: 'canvas', tool: 'look', arguments: {} };
  const answer = { content: text('found') };
  // Such an item has its id inside, not a `call_id` on the payload. Both lead to the same activity
  // id, which lets the end of a command find its call.
  const completed = (type: string, members: object) =>
    event('item_completed', { item: { type, id: call_id, ...members } });

  // A reply changes a call only while it is in progress, so the text sent after a server's answer
  // does not overwrite it. The command that ran on is first completed with output `a` and no exit
  // code, then replaced by the later record with `ab` and 0; it stays `make`, without the shell
  // around it. Printed text is taken from the first `Output:` on, so a second one belongs to it.
  test.each([
    [
      'a running command',
      [runs],
      { ...command, aggregated_output: '', exit_code: null, status: 'in_progress' },
    ],
    [
      'its end',
      [runs, replies('Wall time: 1\nProcess exited with code 2\nOutput:\nno\nOutput:\n')],
      { ...command, aggregated_output: 'no\nOutput:\n', exit_code: 2, status: 'failed' },
    ],
    [
      'the end of one that ran on',
      [
        runs,
        replies('Process running with session ID 7\nOutput:\na'),
        completed('CommandExecution', {
          command: ['bash', '-lc', 'make'],
          aggregated_output: 'ab',
          exit_code: 0,
        }),
      ],
      { ...command, aggregated_output: 'ab', exit_code: 0, status: 'completed' },
    ],
    [
      'a command of older versions',
      [
        event('exec_command_end', {
          call_id,
          command: ['make', 'all'],
          stdout: 'a',
          stderr: 'b',
          exit_code: 1,
        }),
      ],
      { ...command, command: 'make all', aggregated_output: 'ab', exit_code: 1, status: 'failed' },
    ],
    [
      'the answer of a tool server',
      [
        asksServer,
        completed('McpToolCall', { ...invocation, result: answer }),
        replies(text('found')),
      ],
      {
        id,
        type: 'mcp_tool_call',
        ...invocation,
        result: answer,
        error: null,
        status: 'completed',
      },
    ],
    [
      'its refusal',
      [
        asksServer,
        completed('McpToolCall', { ...invocation, result: { ...answer, isError: true } }),
      ],
      {
        id,
        type: 'mcp_tool_call',
        ...invocation,
        result: { ...answer, isError: true },
        error: null,
        status: 'failed',
      },
    ],
    [
      'its failure',
      [completed('McpToolCall', { ...invocation, error: { message: 'It broke' } })],
      {
        id,
        type: 'mcp_tool_call',
        ...invocation,
        result: null,
        error: { message: 'It broke' },
        status: 'failed',
      },
    ],
    [
      'the answer to older versions',
      [event('mcp_tool_call_end', { call_id, invocation, result: { Ok: answer } })],
      {
        id,
        type: 'mcp_tool_call',
        ...invocation,
        result: answer,
        error: null,
        status: 'completed',
      },
    ],
    [
      'a failure told to older versions',
      [event('mcp_tool_call_end', { call_id, invocation, result: { Err: 'It broke' } })],
      {
        id,
        type: 'mcp_tool_call',
        ...invocation,
        result: null,
        error: { message: 'It broke' },
        status: 'failed',
      },
    ],
    [
      'any other tool',
      [
        item('custom_tool_call', { call_id, name: 'apply_patch', input: '+' }),
        item('custom_tool_call_output', { call_id, output: text('Done') }),
      ],
      {
        id,
        type: 'tool_call',
        tool: 'apply_patch',
        input: '+',
        output: 'Done',
        status: 'completed',
      },
    ],
    [
      'a search',
      [item('web_search_call', { action: { query: 'x' } })],
      { id: '0123456789ab.w1', type: 'web_search', action: { query: 'x' }, status: 'completed' },
    ],
  ])('%s', async (_, lines, activity) => {
    const { activities, timeline } = await read(first, ...lines);
    // One activity is expected however many records tell of it, as they share an id.
    expect(activities).toEqual([
      { ...activity, event: activity.status === 'in_progress' ? 'item.started' : 'item.completed' },
    ]);
    expect(timeline).toEqual([{ type: 'activity', id: activity.id }]);
  });
});

test('a message is shown once, though older versions log it twice', async () => {
  const tells = event('agent_message', { message: 'Found.', phase: 'commentary' });
  // The meta record is 0, the first message 1 and the event 2, so the id `m2` and the phase are
  // those of the event. The broken line is no record and takes no position, and the repeat after
  // it adds nothing.
  const { messages, timeline } = await read(first, says('Found.'), tells, '{"half', says('Found.'));
  expect(messages).toEqual([
    { id: '0123456789ab.m2', text: 'Found.', phase: 'commentary', createdAt: time },
  ]);
  expect(timeline).toEqual([{ type: 'message', id: '0123456789ab.m2' }]);
});
