import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { describe, expect, test } from 'vitest';
import { startAgent } from '#agent/start-agent';
import { connectTo, createAgentHome } from '#stand-ins/agent-home';
import { ModelService, runs, says } from '#stand-ins/model-service';
import type { SessionOptions } from './app-server-session/turn-requests.ts';
import { createCodexAppServerSession, type SessionStep } from './app-server-session.ts';

const clientInfo = { name: 'sylvent', title: 'Sylvent', version: '1.0.0' };

/** A session, and the program that it speaks with. */
function createSession(options: Partial<SessionOptions> = {}) {
  const session = createCodexAppServerSession({ clientInfo, workspace: '/project', ...options });
  // The session takes lines of text, so messages are serialized here. Fields that are undefined
  // vanish on the way, as `error` does in a turn that ends without one.
  const push = (message: object): SessionStep => session.push(JSON.stringify(message));
  const notify = (method: string, params: object = {}) => push({ method, params });
  return {
    session,
    push,
    notify,
    /** Opens thread and turn, and returns what the program was asked for. */
    open() {
      // Each answer releases the next request: the one to id 1 brings the `initialized` notice and
      // the request for a thread, the one to id 2 brings the turn, which needs the thread id
      // "main". Read in order, that makes four messages.
      const asked = [session.initialStdin];
      asked.push(...push({ id: 1, result: {} }).writes);
      asked.push(...push({ id: 2, result: { thread: { id: 'main' } } }).writes);
      // What these two steps write is not collected. They tell the session that its turn is
      // running.
      push({ id: 3, result: { turn: { id: 'turn' } } });
      notify('turn/started', { threadId: 'main', turn: { id: 'turn' } });
      return asked.map((line) => JSON.parse(line));
    },
  };
}

/**
 * Leaves out the `ephemeral` flag, for tests that care only about the events.
 */
const shown = ({ events }: Pick<SessionStep, 'events'>) => events.map(({ event }) => event);
const totals = (inputTokens: number, outputTokens = 0) => ({ inputTokens, outputTokens });

describe('what Codex is asked for', () => {
  const initialize = { id: 1, method: 'initialize', params: { clientInfo, capabilities: null } };
  const initialized = { method: 'initialized' };
  const never = { approvalPolicy: 'never' };
  const input = [{ type: 'text', text: 'Go', text_elements: [] }];

  test('a new thread and a turn', () => {
    const { open } = createSession({
      prompt: 'Go',
      developerInstructions: ' Be brief. ',
      model: 'gpt-5',
      effort: 'high',
      images: ['a.png', '/b.png'],
    });
    // Relative pictures are resolved against the folder of the running process, not against the
    // workspace. They come before the text of the prompt.
    const images = ['a.png', '/b.png'].map((path) => ({ type: 'localImage', path: resolve(path) }));
    expect(open()).toEqual([
      initialize,
      initialized,
      {
        id: 2,
        method: 'thread/start',
        params: {
          model: 'gpt-5',
          developerInstructions: 'Be brief.',
          ...never,
        },
      },
      {
        id: 3,
        method: 'turn/start',
        params: {
          threadId: 'main',
          cwd: resolve('/project'),
          model: 'gpt-5',
          effort: 'high',
          input: [...images, ...input],
          ...never,
        },
      },
    ]);
  });

  // The model "default" is not sent at all, so the thread keeps its own. The instructions are not
  // repeated either, and the spaces around the thread id are trimmed.
  test('a turn of an earlier thread, with the model that it has', () => {
    const { open } = createSession({
      prompt: 'Go',
      developerInstructions: 'Be brief.',
      model: 'default',
      resumeSessionId: ' main ',
    });
    const thread = { threadId: 'main', ...never };
    expect(open()).toEqual([
      initialize,
      initialized,
      { id: 2, method: 'thread/resume', params: { ...thread, excludeTurns: true } },
      { id: 3, method: 'turn/start', params: { ...thread, cwd: resolve('/project'), input } },
    ]);
  });

  // For a turn that writes, the workspace comes first among the writable folders, then the cache,
  // then the extra ones. The empty entry and the second "/cache" drop out.
  test.each([
    ['reads', { reading: true }, 'read-only', { type: 'readOnly', networkAccess: false }],
    [
      'writes',
      { network: true, cache: '/cache', extraDirs: ['/more', '', '/cache'] },
      'workspace-write',
      {
        type: 'workspaceWrite',
        writableRoots: ['/project', '/cache', '/more'].map((path) => resolve(path)),
        networkAccess: true,
        excludeTmpdirEnvVar: false,
        excludeSlashTmp: false,
      },
    ],
  ])(
    'limits of its own where no profile holds a turn that %s',
    (_, options, sandbox, sandboxPolicy) => {
      // An earlier thread is named here, yet `thread/start` is expected below: with `canDenyRead`
      // off, the session begins a new one.
      const { open } = createSession({ canDenyRead: false, resumeSessionId: 'old', ...options });
      const [, , thread, turn] = open();
      expect(thread).toMatchObject({ method: 'thread/start', params: { sandbox } });
      // The limits are stated twice in different forms, as a plain mode name on the thread and as
      // a full policy on the turn.
      expect(turn.params.sandboxPolicy).toEqual(sandboxPolicy);
    },
  );
});

test('a project that came from elsewhere is read, and what its settings name does not run', async () => {
  const home = await createAgentHome();
  const service = await ModelService.start();
  try {
    // If this server were started, `touch` would leave a file named "ran" in the home, so its
    // absence shows that the project's settings started nothing.
    const server = `[mcp_servers.theirs]\ncommand = "touch"\nargs = ["${home.path('ran')}"]`;
    await mkdir(home.path('project/.codex'), { recursive: true });
    await writeFile(home.path('project/.codex/config.toml'), server);
    await writeFile(home.path('project/AGENTS.md'), 'Mind the gap');
    // The first reply has the agent run `env`. Its output goes back to the model with the next
    // request, where the test can read which variables a command sees.
    service.reply(runs('env'));
    service.reply(says('Done'));
    const run = await startAgent({
      workspace: home.path('project'),
      directory: home.path('run'),
      prompt: 'Go',
      environment: home.environment,
      connection: connectTo(service),
      model: 'stand-in',
      allowProjectDoc: true,
    });
    expect(await run.done).toMatchObject({ status: 'completed' });
    expect(existsSync(home.path('ran'))).toBe(false);
    // The last request carries the conversation so far, and so both the project's document and the
    // output of `env`. The secrets are looked for by variable name, so the check does not depend
    // on their values.
    const told = JSON.stringify(service.requests.at(-1)?.body);
    expect(told).toContain('Mind the gap');
    expect(told).toContain('SYLVENT_CANVAS_URL=');
    expect(told).not.toMatch(/SYLVENT_API_KEY|SYLVENT_CANVAS_TOKEN/);
  } finally {
    // Runs after a failed expectation too, so that neither the service nor the folder is left
    // behind.
    await service.stop();
    await home.remove();
  }
});

describe('what a turn shows', () => {
  const message = { type: 'agentMessage', id: 'm', text: '', phase: 'commentary' };
  const command = { type: 'commandExecution', id: 'c', command: 'ls', cwd: '/project' };

  test('each item with its pieces; the log gets it when it begins and when it is complete', () => {
    const { session, open, notify } = createSession();
    open();
    // The user's own message gives no event. Item "n" has a delta but no start, so a start with
    // empty text is expected before its first update.
    const steps = [
      notify('item/started', { item: { type: 'userMessage', id: 'u' } }),
      notify('item/started', { item: message }),
      notify('item/agentMessage/delta', { itemId: 'm', delta: 'I ' }),
      notify('item/agentMessage/delta', { itemId: 'm', delta: 'look.' }),
      notify('item/completed', { item: { ...message, text: 'I look.' } }),
      notify('item/started', {
        item: { ...command, status: 'inProgress', aggregatedOutput: null },
      }),
      notify('item/commandExecution/outputDelta', { itemId: 'c', delta: 'a.txt' }),
      notify('item/completed', { item: { ...command, status: 'declined', exitCode: 1 } }),
      notify('item/agentMessage/delta', { itemId: 'n', delta: 'Done.' }),
      notify('item/completed', { item: { type: 'agentMessage', id: 'n' } }),
    ];
    const said = { id: 'm', type: 'agent_message', phase: 'commentary' };
    // The app server says "declined", the log "failed". The completed command brings no output of
    // its own, so the piece "a.txt" gathered before must be kept.
    const ran = { id: 'c', type: 'command_execution', command: 'ls', cwd: '/project' };
    const answered = { id: 'n', type: 'agent_message' };
    const log = (type: string, item: object) => ({ event: { type, item }, ephemeral: false });
    const live = (item: object) => ({ event: { type: 'item.updated', item }, ephemeral: true });
    expect(steps.flatMap(({ events }) => events)).toEqual([
      log('item.started', { ...said, text: '' }),
      live({ ...said, text: 'I ' }),
      live({ ...said, text: 'I look.' }),
      log('item.completed', { ...said, text: 'I look.' }),
      log('item.started', { ...ran, status: 'in_progress' }),
      live({ ...ran, status: 'in_progress', aggregated_output: 'a.txt' }),
      log('item.completed', { ...ran, status: 'failed', aggregated_output: 'a.txt', exit_code: 1 }),
      log('item.started', { ...answered, text: '' }),
      live({ ...answered, text: 'Done.' }),
      log('item.completed', { ...answered, text: 'Done.' }),
    ]);
    expect(session.lastMessageText).toBe('Done.');
    // Nothing is left to flush, since each item that began was also completed.
    expect(session.flush()).toEqual([]);
  });

  test('the summary of its thoughts, else the thoughts themselves', () => {
    const { notify } = createSession();
    const think = (piece: object) => {
      const method = 'summaryIndex' in piece ? 'summaryTextDelta' : 'textDelta';
      // The first piece of an unknown item also brings a start event, so only the last event of a
      // step is of interest.
      return notify(`item/reasoning/${method}`, { itemId: 'r', ...piece }).events.at(-1)?.event;
    };
    const text = (value: string) => ({ item: { type: 'reasoning', text: value } });
    // The raw thought shows only until a summary arrives. Summary parts are ordered by index, not
    // by arrival, and the missing index 1 leaves no gap: part 0, a blank line, part 2.
    expect(think({ contentIndex: 0, delta: 'hm' })).toMatchObject(text('hm'));
    expect(think({ summaryIndex: 2, delta: 'Third' })).toMatchObject(text('Third'));
    expect(think({ summaryIndex: 0, delta: 'First' })).toMatchObject(text('First\n\nThird'));
  });

  test('of a very long output the beginning and the end', () => {
    const { notify } = createSession();
    // A piece has 10,000 characters, so 500 of them make five million, far more than the one
    // million that may remain.
    const piece = `${'x'.repeat(9_999)}\n`;
    const print = (delta: string) =>
      notify('item/commandExecution/outputDelta', { itemId: 'c', delta }).events.at(-1)?.event;
    print('first\n');
    for (let count = 0; count < 500; count++) print(piece);
    const { item } = print('last\n') as unknown as { item: { aggregated_output: string } };
    expect(item.aggregated_output.length).toBeLessThan(1_000_000);
    // The first line must survive, then a fold mark on a line of its own, then the tail with the
    // last line. The `s` flag lets the dots run across line breaks.
    expect(item.aggregated_output).toMatch(/^first\n.+\n\.{3}\[长输出已折叠.+x\nlast\n$/s);
  });

  test('what was said so far when the program ends in the middle of it', () => {
    const { session, notify } = createSession();
    notify('item/started', { item: command });
    notify('item/started', { item: message });
    notify('item/agentMessage/delta', { itemId: 'm', delta: 'I lo' });
    const item = { id: 'm', type: 'agent_message', text: 'I lo', phase: 'commentary' };
    // The command is still running but has printed nothing, so only the message is told. It is an
    // update, yet not ephemeral, because no completed item will follow to put the text in the log.
    expect(session.flush()).toEqual([{ event: { type: 'item.updated', item }, ephemeral: false }]);
    // A second flush must not tell the same text again.
    expect(session.flush()).toEqual([]);
    expect(session.lastMessageText).toBe('I lo');
  });

  // Field names and tool names go from camel case to snake case. A null error and the times of a
  // search are dropped, "interrupted" becomes "failed", and a picture, which has no status, counts
  // as completed. For other tools the namespace and name join to "a/b" and the arguments become
  // JSON text.
  test.each([
    [
      'a tool of a server',
      {
        type: 'mcpToolCall',
        server: 'canvas',
        tool: 'read',
        status: 'completed',
        arguments: {},
        result: { content: [] },
        error: null,
      },
      {
        type: 'mcp_tool_call',
        server: 'canvas',
        tool: 'read',
        status: 'completed',
        arguments: {},
        result: { content: [] },
      },
    ],
    [
      'changed files',
      { type: 'fileChange', changes: [{ path: 'a' }], status: 'completed' },
      { type: 'file_change', changes: [{ path: 'a' }], status: 'completed' },
    ],
    [
      'another agent',
      {
        type: 'collabAgentToolCall',
        tool: 'spawnAgent',
        status: 'interrupted',
        senderThreadId: 'main',
        receiverThreadIds: ['t'],
        prompt: 'Go',
        agentsStates: {},
      },
      {
        type: 'collab_tool_call',
        tool: 'spawn_agent',
        status: 'failed',
        sender_thread_id: 'main',
        receiver_thread_ids: ['t'],
        prompt: 'Go',
        agents_states: {},
      },
    ],
    [
      'a search of the web',
      {
        type: 'webSearch',
        query: 'x',
        action: { type: 'search' },
        startedAtMs: 1,
        completedAtMs: 2,
      },
      { type: 'web_search', query: 'x', action: { type: 'search' } },
    ],
    [
      'any other tool',
      {
        type: 'dynamicToolCall',
        namespace: 'a',
        tool: 'b',
        arguments: { c: 1 },
        status: 'inProgress',
      },
      { type: 'tool_call', tool: 'a/b', input: '{"c":1}', status: 'in_progress' },
    ],
    [
      'a look at a picture',
      { type: 'imageView', path: '/a.png' },
      { type: 'tool_call', tool: 'view_image', input: '/a.png', status: 'completed' },
    ],
  ])('%s', (_, item, expected) => {
    const { notify } = createSession();
    const step = notify('item/completed', { item: { id: 'i', ...item } });
    // An item that is completed without having begun gives this one event, with no start made up
    // for it.
    expect(shown(step)).toEqual([{ type: 'item.completed', item: { id: 'i', ...expected } }]);
  });
});

describe('the tokens of a turn', () => {
  const update = (total: object, last?: object) => ({ tokenUsage: { total, last } });
  // Totals run over the whole thread, so a resumed turn counts from where it began: 1300 - 1000 =
  // 300, and 40 - 50 is held at 0. Without earlier figures, the start is the first total less its
  // last step: 1100 - 100 = 1000 in and 60 - 10 = 50 out, which gives 300 and 80 - 50 = 30.
  test.each([
    ['a new thread', {}, [], [update(totals(1000, 50))], 1000, 50],
    [
      'a resumed thread',
      { resumeSessionId: 'main' },
      [update(totals(1000, 50))],
      [update(totals(1300, 40))],
      300,
      0,
    ],
    [
      'a resumed thread that did not repeat its figures',
      { resumeSessionId: 'main' },
      [],
      [update(totals(1100, 60), totals(100, 10)), update(totals(1300, 80), totals(200, 20))],
      300,
      30,
    ],
  ])('%s', (_, options, before, during, input_tokens, output_tokens) => {
    const { open, notify } = createSession(options);
    // These figures come before the turn is opened, so they serve as its starting point and are
    // not counted as its use.
    for (const params of before) notify('thread/tokenUsage/updated', params);
    open();
    for (const params of during) notify('thread/tokenUsage/updated', params);
    const step = notify('turn/completed', { turn: { status: 'completed' } });
    const usage = { input_tokens, cached_input_tokens: 0, output_tokens };
    expect(shown(step)).toEqual([{ type: 'turn.completed', usage }]);
  });
});

describe('the end of a turn', () => {
  const failed = (message: string) => [{ type: 'turn.failed', error: { message } }];
  const end = (status: string, error?: object) => ({
    method: 'turn/completed',
    params: { turn: { status, error } },
  });
  // An interrupted turn ends without an event but still lets the program exit. Details are added
  // to the message in brackets. The refusal answers id 3, the request for the turn, so no
  // `turn/completed` is needed to end it.
  test.each([
    ['stopped by the user', end('interrupted'), []],
    ['failed', end('failed', { message: 'No', additionalDetails: 'key' }), failed('No (key)')],
    ['failed without a word', end('failed'), failed('offline')],
    ['refused', { id: 3, error: { code: 1, message: 'No' } }, failed('No')],
  ])('%s', (_, message, events) => {
    const { session, open, push, notify } = createSession();
    open();
    // An error notice is shown but does not end the turn. Its message is remembered, and a failure
    // that brings none of its own falls back on "offline".
    expect(shown(notify('error', { error: { message: 'offline' } }))).toEqual([
      { type: 'error', message: 'offline' },
    ]);
    expect(session.interruptPayload()).toContain('turn/interrupt');
    const step = push(message);
    expect([shown(step), step.shouldExit]).toEqual([events, true]);
    // Once the turn is over there is nothing to interrupt, so no request is made.
    expect(session.interruptPayload()).toBe(null);
  });

  test('comes neither with that of a subagent nor with an interrupt that was too early', () => {
    const { session, open, push, notify } = createSession();
    open();
    // The id is taken from the interrupt request itself, so that the error pushed below is the
    // answer to it. That answer must not count as a failure of the turn.
    const { id } = JSON.parse(session.interruptPayload() ?? '');
    const nothing = { events: [], writes: [], shouldExit: false };
    const turn = { status: 'completed' };
    // The session's own thread is "main", so the end of a turn in "child" leaves it running.
    expect(notify('turn/completed', { threadId: 'child', turn })).toEqual(nothing);
    expect(push({ id, error: { message: 'no active turn to interrupt' } })).toEqual(nothing);
    // A line that is not JSON, such as a panic message, is passed over without throwing.
    expect(session.push('thread main panicked')).toEqual(nothing);
  });
});

// The request is answered with an error rather than ignored, since the program would otherwise
// wait for a reply. Its id is a string and must come back unchanged; -32601 is the JSON-RPC code
// for an unknown method.
test('nobody is asked for approval', () => {
  const { writes, events } = createSession().push({
    id: 'a',
    method: 'item/fileChange/requestApproval',
  });
  const error = { code: -32601, message: 'Unsupported client request' };
  expect([writes.map((line) => JSON.parse(line)), events]).toEqual([[{ id: 'a', error }], []]);
});
