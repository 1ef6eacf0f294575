/*
 * Follows the logs of a turn through a real project: they are stored as objects, a turn record
 * refers to them, and reading that record gives the finished transcript. This shows that the
 * transcript tools work together when the project calls them, with phases, a subagent and a chart
 * run in one timeline.
 */
import { expect, test } from 'vitest';
import { ResearchProject } from '#research/fixture';
import { transcriptTools } from './transcript-tools.ts';

const lines = (...records: object[]) => records.map((record) => JSON.stringify(record)).join('\n');

test('the project keeps what was said and done in a turn, by subagents too', async () => {
  const project = await ResearchProject.create();
  await project.init();
  const { repository: store } = await project.openResearch({ transcripts: transcriptTools });
  // The turn names its logs by this hash instead of holding their text.
  const keep = async (text: string) =>
    (await store.zones.local.objects.put(Buffer.from(text))).sha256;

  const log = await keep(
    lines(
      { type: 'item.started', item: { id: 'c', type: 'command_execution' } },
      { type: 'item.completed', item: { id: 'm', type: 'agent_message', text: '三' } },
      { type: 'error', message: 'Reconnecting... 1/5' },
    ),
  );
  // This log tells of no end, so the subagent is expected as `stopped` in the kept turn.
  const child = await keep(
    lines(
      { type: 'session_meta', payload: { id: 'a', multi_agent_version: 'v1' } },
      { type: 'event_msg', payload: { type: 'agent_message', message: 'Three.' } },
    ),
  );
  const human = { kind: 'human', name: '林' } as const;
  const request = await store.write({
    type: 'sylvent.message',
    author: human,
    body: { role: 'user', text: '?', conversation: 'start' },
  });
  const turn = await store.write({
    type: 'sylvent.turn',
    cites: [{ as: 'sylvent.request', record: request }],
    body: {
      log,
      messagePhases: { m: 'final_answer' },
      subagents: [{ thread: 'a', at: 1, log: child }],
      chartRuns: [{ thread: 'b', log }],
    },
  });
  const { timeline } = (await store.read(turn)).body;
  // `at: 1` puts the subagent after `c` and before `m`. The chart run has no place of its own and
  // comes last.
  expect(timeline).toMatchObject({
    messages: [{ text: '三', phase: 'final_answer' }],
    activities: [
      { id: 'c', event: 'item.started' },
      { name: 'Linnaeus', status: 'stopped', messages: [{ text: 'Three.' }] },
      { name: 'Franklin', status: 'completed', messages: [{ text: '三' }] },
    ],
    timeline: [{ id: 'c' }, { id: 'subagent-a' }, { id: 'm' }, { id: 'subagent-b' }],
  });
  // The log ends in a notice, but a kept transcript must not say that the agent is still
  // reconnecting.
  expect(timeline).not.toHaveProperty('reconnecting');
});
