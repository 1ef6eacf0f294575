/*
 * Tests how the logs of subagents are found, followed while they grow and shown within the view of
 * a turn. The first test runs whole turns against a model service with prepared replies. The next
 * ones write logs by hand, polling between the writes or searching the folders of days, and the
 * last ones give withSubagents plain entries without any files. Where logs are followed, each poll
 * has to be awaited before the entries are looked at.
 */
import { appendFile, mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { TranscriptView } from '#rules/presentation/transcript-view';
import { type AgentHome, connectTo, createAgentHome } from '#stand-ins/agent-home';
import { calls, ModelService, runs, says } from '#stand-ins/model-service';
import { startAgent } from './start-agent.ts';
import { findActivity, findRollout, Subagents, withSubagents } from './subagents.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

describe('the work of a subagent shows in the turn', () => {
  let service: ModelService;
  beforeEach(async () => {
    service = await ModelService.start();
  });
  afterEach(() => service.stop());

  // biome-ignore lint/suspicious/noExplicitAny: a request of Codex
  const target = ({ input }: any) => ({ targets: [JSON.parse(input.at(-1).output).agent_id] });
  // The older tool waits for an agent by its id, which `target` reads from the output of the call
  // before, the last item of the request. The newer one waits without a target and needs a setting
  // to be switched on.
  test.each([
    ['as Codex has them by default', 'multi_agent_v1', { wait: target, settings: [] }],
    [
      'as newer models use them',
      'collaboration',
      { wait: {}, settings: ['features.multi_agent_v2=true'] },
    ],
  ])('%s', async (_, tools, { wait, settings }) => {
    const task = { task_name: 'count', message: 'Count the files' };
    // The main agent hands the task on, waits and then sums up. The replies to the subagent are
    // prepared apart from these.
    service
      .reply(says('I hand it on.'), calls(`${tools}__spawn_agent`, task))
      .reply(calls(`${tools}__wait_agent`, wait))
      .reply(says('There are three.'))
      .replyToSubagent(says('I look.'), runs('echo 三; exit 3'))
      .replyToSubagent(says('Three.'));
    const connection = connectTo(service);
    const { transcript, done } = await startAgent({
      workspace: home.path('project'),
      directory: home.path('run'),
      prompt: 'Go',
      environment: home.environment,
      connection: { ...connection, config: [...(connection.config ?? []), ...settings] },
      model: 'gpt-5',
      subagents: 4,
    });
    const subagents = new Subagents({ sessions: home.path('codex/sessions'), transcript });
    expect((await done).error).toBe(null);
    // The test polls just once, after the turn has ended, and expects the whole work of the
    // subagent from it.
    await subagents.poll();
    const entries = subagents.entries();
    const { activities } = withSubagents(transcript.view(), entries, { ended: true });
    // The command ends with exit code 3, which shows on the command alone: the subagent still
    // counts as completed.
    expect(findActivity(activities, `subagent-${entries[0]?.thread}`)).toMatchObject({
      status: 'completed',
      task: 'Count the files',
      messages: [{ text: 'I look.' }, { text: 'Three.' }],
      activities: [{ command: 'echo 三; exit 3', aggregated_output: '三\n', exit_code: 3 }],
      timeline: [{ type: 'message' }, { type: 'activity' }, { type: 'message' }],
    });
  });
});

/**
 * Has the form of a UUID of version 7, which begins with the time it was made, so that the day of
 * the log can be worked out from the id alone.
 */
const firstOfMay = '019de0de-efc0-7000-8000-000000000000';

/** Writes the log of a thread into the folder of a day. */
async function writeLog(day: string, thread: string, text = ''): Promise<string> {
  const file = home.path(`sessions/${day}/rollout-${thread}.jsonl`);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
  return file;
}

test('a thread that goes on after days is followed from where the turn begins, as it is written', async () => {
  const line = (payload: object) => `${JSON.stringify({ type: 'event_msg', payload })}\n`;
  const started = (agent_thread_id: string) =>
    line({ type: 'sub_agent_activity', kind: 'started', agent_thread_id, agent_path: '/main/a' });
  // Four newer days, so that a look at the newest three folders would not find the log from May.
  for (const day of ['03', '04', '05', '06']) await writeLog(`2026/06/${day}`, 'other');
  const earlier = started('earlier');
  const log = await writeLog('2026/05/01', firstOfMay, earlier);
  // The timeline has one item already, which is why the new entry below stands at 1.
  const transcript = { threadId: firstOfMay, timeline: [1] };
  const sessions = home.path('sessions');
  // The line is plain ASCII, so its length in characters is also the offset in bytes.
  const subagents = new Subagents({ sessions, transcript, initialOffset: earlier.length });
  // A second call while a poll is under way gets the same promise.
  expect(subagents.poll()).toBe(subagents.poll());
  await subagents.poll();
  // The start of 'earlier' lies before the offset and belongs to what came before this turn.
  expect(subagents.entries()).toEqual([]);

  // The same start comes twice and must give one entry. The thread has no log of its own yet, so
  // `file` and `view` are null.
  await appendFile(log, started('new') + started('new'));
  await subagents.poll();
  const entry = { thread: 'new', path: '/main/a', nickname: null, at: 1 };
  expect(subagents.entries()).toEqual([{ ...entry, file: null, view: null }]);

  const said = Buffer.from(line({ type: 'agent_message', message: '三' }));
  // '三' takes three bytes in UTF-8, and the cut comes after the first of them. The first poll
  // therefore meets half a line that ends within a character; it must show no message yet and must
  // not spoil the rest.
  const half = said.indexOf('三') + 1;
  const meta = { type: 'session_meta', payload: { multi_agent_version: 'v1' } };
  const file = await writeLog('2026/06/06', 'new', `${JSON.stringify(meta)}\n`);
  await appendFile(file, said.subarray(0, half));
  await subagents.poll();
  expect(subagents.entries()).toMatchObject([{ file, view: { messages: [] } }]);
  await appendFile(file, said.subarray(half));
  await subagents.poll();
  expect(subagents.entries()).toMatchObject([{ view: { messages: [{ text: '三' }] } }]);
});

// The day comes from the time in the id, from `startedAt` or, when neither tells, from the newest
// folders. Folders go by local time, so ten past midnight in UTC can still be the day before.
test.each([
  ['on the day before, by local time', firstOfMay, null, '2026/04/30'],
  ['on the day of a turn', 'x', '2026-05-02T00:10:00Z', '2026/05/01'],
  ['on one of the newest days', 'x', null, '2026/06/04'],
])('a log is found %s', async (_, thread, startedAt, day) => {
  // The two days in June make the folder of the last case the third newest.
  for (const other of ['2025/12/31', '2026/06/05', '2026/06/06']) await writeLog(other, 'other');
  const [file, sessions] = [await writeLog(day, thread), home.path('sessions')];
  expect(await findRollout(sessions, thread, { startedAt })).toBe(file);
  // The id without its first character still matches the end of the file's name, which must not be
  // enough.
  expect(await findRollout(sessions, thread.slice(1), { startedAt })).toBe(null);
});

describe('among what the main agent did', () => {
  const view: TranscriptView = {
    messages: [{ id: 'm', text: 'Hi' }],
    activities: [{ id: 'a' }],
    timeline: [
      { type: 'message', id: 'm' },
      { type: 'activity', id: 'a' },
    ],
  };

  test('subagents stand where they began, in the order in which they did', () => {
    // `at` is a place in the main timeline. Threads 2 and 3 share place 1 and go between 'm' and
    // 'a' in the order given; 9 lies past the end, so thread 1 follows 'a', and thread 4, which
    // has no place, comes last.
    const entries = [
      { thread: '1', at: 9 },
      { thread: '2', at: 1 },
      { thread: '3', at: 1 },
      { thread: '4' },
    ];
    const { timeline } = withSubagents(view, entries);
    const ids = timeline.map(({ id }) => id.replace('subagent-', ''));
    expect(ids).toEqual(['m', '2', '3', 'a', '1', '4']);
    // With no entries the very same view comes back, not a copy.
    expect(withSubagents(view, [])).toBe(view);
  });

  // A codename goes before the nickname, which is kept as `rawName`; with neither, the last part
  // of the path serves. A summary becomes a message only in a view that has none in this case,
  // dated by the end of the work.
  test.each([
    ['without a log has its name', { path: '/main/count' }, { name: 'count', status: 'running' }],
    ['without a name is a subtask', {}, { name: '子任务' }],
    [
      'has a codename',
      { nickname: 'Jason', codename: 'Curie' },
      { name: 'Curie', rawName: 'Jason' },
    ],
    ['was cancelled', { status: 'cancelled' }, { status: 'stopped' }],
    [
      'said nothing but sums up',
      { summary: 'Done', finishedAt: 'now', view: { messages: [], activities: [], timeline: [] } },
      { messages: [{ id: 'subagent-1-reply', text: 'Done', createdAt: 'now' }], finishedAt: 'now' },
    ],
  ])('one %s', (_, entry, shown) => {
    const { activities } = withSubagents(view, [{ thread: '1', ...entry }]);
    expect(findActivity(activities, 'subagent-1')).toMatchObject(shown);
  });

  test('none is at work once the turn is over, and what it did is still found', () => {
    // The entry has no status and would show as running if the turn were not over.
    const entry = { thread: '1', view: { ...view, activities: [{ id: 'its own' }] } };
    const { activities } = withSubagents(view, [entry], { ended: true });
    // The view's own activity 'a' comes first, so the subagent is the second.
    expect(activities[1]).toMatchObject({ status: 'stopped' });
    // The search also goes into the activities inside a subagent, and gives null when no activity
    // has the id.
    expect(findActivity(activities, 'its own')).toEqual({ id: 'its own' });
    expect(findActivity(activities, 'nothing')).toBe(null);
  });
});
