import { mkdir, stat, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { startAgent } from '#agent/start-agent';
import { findRollout } from '#agent/subagents';
import { type AgentHome, connectTo, createAgentHome } from '#stand-ins/agent-home';
import { ModelService, remarks, says } from '#stand-ins/model-service';
import { readCodexMessagePhases, withMessagePhases } from './message-phases.ts';

let home: AgentHome;
// Logs lie in the home, so a new one for each test keeps them from being found by the next.
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

describe('the phases that a log tells', () => {
  const meta = (id: string) => ({ type: 'session_meta', payload: { id } });
  // Without a phase the member is undefined, and `JSON.stringify` leaves it out of the line.
  const said = (text: string, phase?: string) => {
    const content = [{ type: 'output_text', text }];
    const payload = { type: 'message', role: 'assistant', content, phase };
    return { type: 'response_item', payload };
  };
  const asked = { type: 'response_item', payload: { type: 'message', role: 'user', content: [] } };
  const remark = said('I look.', 'commentary');
  const answer = said('Done.', 'final_answer');

  /** Of a turn in which the agent said `I look.` (a) and `Done.` (b). */
  async function read(
    lines: unknown[],
    { phase, skipped = '' }: { phase?: string; skipped?: string } = {},
  ) {
    // The date in the path is that of `startedAt` below, and the file name ends in the thread id.
    const folder = home.path('codex/sessions/2026/01/02');
    await mkdir(folder, { recursive: true });
    // A string is written as it stands, so that a row can hold a damaged line.
    const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line)));
    // With `earlier` skipped, reading starts at byte 7, the line break after it, and the empty
    // line that results is passed over. The text is ASCII, so its length is also its offset in
    // bytes.
    await writeFile(`${folder}/rollout-main.jsonl`, [skipped, ...text, ''].join('\n'));
    const messages = [
      { id: 'a', text: 'I look.', phase },
      { id: 'empty', text: '' },
      { id: 'b', text: 'Done.' },
    ];
    // The empty message is dropped before the comparison, so exactly two logged messages must
    // match `a` and `b`.
    return readCodexMessagePhases(
      { threadId: 'main', messages },
      {
        environment: home.environment,
        startedAt: '2026-01-02T03:04:05Z',
        initialOffset: skipped.length,
      },
    );
  }

  const both = { a: 'commentary', b: 'final_answer' };
  // A log that says more, less or something else gives null as a whole, not the part that fits. An
  // unknown phase such as `x` only leaves out its own message. The later turn needs no
  // `session_meta`, since an offset above 0 takes the thread as given. After the `child` line the
  // answer belongs to another thread and equals no message, and the lone `{` makes parsing throw,
  // which ends in null too.
  test.each([
    ['all of them', [meta('main'), asked, remark, said(''), answer], {}, both],
    ['in a later turn', [remark, answer], { skipped: 'earlier' }, both],
    [
      'only what is missing',
      [meta('main'), remark, answer],
      { phase: 'commentary' },
      { b: 'final_answer' },
    ],
    [
      'only those that are known',
      [meta('main'), said('I look.', 'x'), answer],
      {},
      { b: 'final_answer' },
    ],
    ['none at all', [meta('main'), said('I look.'), said('Done.')], {}, null],
    ['but it says more', [meta('main'), remark, answer, said('!')], {}, null],
    ['but it says less', [meta('main'), remark], {}, null],
    ['but it contradicts', [meta('main'), remark, answer], { phase: 'final_answer' }, null],
    ['but the thread is another', [meta('main'), remark, meta('child'), answer], {}, null],
    ['but it is damaged', [meta('main'), remark, '{', answer], {}, null],
  ])('%s', async (_, lines, options, phases) => {
    expect(await read(lines, options)).toEqual(phases);
  });
});

test('Codex itself logs them where they are looked for, also when a thread goes on', async () => {
  const service = await ModelService.start();
  const run = async (resumeSessionId?: string | null) => {
    const { transcript, startedAt, done } = await startAgent({
      workspace: home.path('project'),
      directory: home.path('run'),
      prompt: 'Go',
      environment: home.environment,
      connection: connectTo(service),
      model: 'gpt-5',
      resumeSessionId,
    });
    const { usage } = await done;
    return { threadId: transcript.threadId, messages: transcript.messages, startedAt, usage };
  };
  service.reply(says('Hello.')).reply(remarks('I look.'), says('Done.'));
  const { threadId, startedAt, usage } = await run();
  const log = await findRollout(home.path('codex/sessions'), threadId ?? '', { startedAt });
  // The size has to be taken before the second run: it marks where that turn begins. Read from 0,
  // the log would hold `Hello.` as well, three messages against two, and nothing would match.
  const { size: initialOffset } = await stat(log ?? '');
  const second = await run(threadId);
  await service.stop();

  expect(second).toMatchObject({ threadId, usage, messages: [{ phase: 'commentary' }, {}] });
  // The phases known from the events are removed, because only missing ones are returned.
  const messages = second.messages.map(({ phase: _, ...message }) => message);
  const sources = { environment: home.environment, startedAt: second.startedAt, initialOffset };
  const phases = await readCodexMessagePhases({ threadId, messages }, sources);
  expect(phases).toEqual({ [messages[0]?.id ?? '']: 'commentary' });
});

test('phases are added to messages that have none', () => {
  const messages = [
    { id: 'a', text: '', phase: null },
    { id: 'b', text: '', phase: 'commentary' },
    { id: 'c', text: '' },
  ];
  const view = { messages, activities: [], timeline: [] };
  // Without phases the very same object comes back, not a copy.
  expect(withMessagePhases(view, null)).toBe(view);
  // Only `a` changes: `b` keeps the phase it has, and `unknown` is not a phase that is accepted
  // for `c`.
  const phases = { a: 'final_answer', b: 'final_answer', c: 'unknown' };
  expect(withMessagePhases(view, phases)).toEqual({
    ...view,
    messages: [{ ...messages[0], phase: 'final_answer' }, ...messages.slice(1)],
  });
});
