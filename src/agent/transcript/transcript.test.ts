/*
 * Tests the transcript that is built from an agent's events, either live through `take` and `push`
 * or at once from a stored log. The groups cover messages and activities, listeners, the loss and
 * return of the model, and memory. Most tests feed events in order and look at the state between
 * them, because the same notice means something else after progress, failure or completion.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { describe, expect, test } from 'vitest';
import { type ApiDiagnostic, bridgeErrorMessage } from '#config/api-diagnostics';
import { Transcript } from './transcript.ts';
import type { ItemEventType, TranscriptItem } from './transcript-events.ts';

const time = '2026-05-04T03:02:01.000Z';

/**
 * Gives all items the same time, so a test that needs another one calls `take` itself.
 */
function tell(transcript: Transcript, type: ItemEventType, ...items: TranscriptItem[]): void {
  for (const item of items) transcript.take({ type, item }, time);
}

describe('what an agent says and does', () => {
  test('a message that grows stays one message, in its place', () => {
    const transcript = new Transcript();
    const message = { type: 'agent_message', id: 'a' };
    tell(transcript, 'item.started', { ...message, text: '' });
    // A message that is still empty does not count for the timing.
    expect(transcript.lastMessageTiming).toBeNull();
    // The time `later` must not show up in the view, where the message bears the time of its other
    // events.
    transcript.take({ type: 'item.updated', item: { ...message, text: 'One' } }, 'later');
    // Items without an id get one that fits their place in their own list: `activity-0` for the
    // first activity, `message-1` for the second message.
    tell(transcript, 'item.started', { type: 'reasoning', text: 'Hm' });
    tell(transcript, 'item.completed', { ...message, text: 'One two', phase: 'commentary' });
    tell(transcript, 'item.completed', { type: 'agent_message', text: 'Three' });
    expect(transcript.view()).toEqual({
      messages: [
        { id: 'a', text: 'One two', phase: 'commentary', createdAt: time },
        { id: 'message-1', text: 'Three', createdAt: time },
      ],
      activities: [{ type: 'reasoning', id: 'activity-0', text: 'Hm', event: 'item.started' }],
      timeline: [
        { type: 'message', id: 'a' },
        { type: 'activity', id: 'activity-0' },
        { type: 'message', id: 'message-1' },
      ],
    });
  });

  test('an activity is what was said of it last', () => {
    const transcript = new Transcript();
    const command = { type: 'command_execution', id: 'a', command: 'ls' };
    tell(transcript, 'item.updated', { ...command, status: 'in_progress', aggregated_output: 'x' });
    expect(transcript.hasRunningTool()).toBe(true);
    tell(transcript, 'item.completed', { ...command, status: 'declined' });
    // Reasoning that has only started is no tool, so nothing counts as running after the command
    // has ended.
    tell(transcript, 'item.started', { type: 'reasoning', id: 'b' });
    expect(transcript.hasRunningTool()).toBe(false);
    // The last event replaces the one before it as a whole. The output `x` is gone because the
    // later item does not repeat it.
    expect(transcript.activities[0]).toEqual({
      ...command,
      status: 'declined',
      event: 'item.completed',
    });
  });

  test('a warning that the model is unknown is noted, and shown to nobody', () => {
    const transcript = new Transcript();
    const message = 'Model metadata for `odd` not found. Defaulting to fallback metadata.';
    tell(transcript, 'item.completed', { type: 'error', message });
    tell(transcript, 'item.completed', { type: 'error', message: 'Odd' });
    // The first error leaves only this flag, while the second becomes an ordinary activity.
    expect(transcript.fallbackModelMetadata).toBe(true);
    expect(transcript.activities.map((activity) => activity.message)).toEqual(['Odd']);
  });

  test('whoever watches hears of every event, even when another one fails', () => {
    const transcript = new Transcript();
    let heard = 0;
    // This listener is added first, so its exception would keep the next one from hearing anything
    // if it were not caught.
    transcript.onChange(() => {
      throw new Error('cannot draw');
    });
    const stop = transcript.onChange(() => heard++);
    // Only text that is not JSON is unreadable. A number, null and an event without its item are
    // taken without throwing.
    const lines = ['{"type":"turn.started"}', '7', 'null', 'Hello', '{"type":"item.started"}'];
    expect(lines.map((line) => transcript.push(line))).toEqual([
      'taken',
      'taken',
      'taken',
      'unreadable',
      'taken',
    ]);
    stop();
    transcript.notify();
    // Four fits the four lines that were taken; the call of `notify` after `stop` adds none.
    expect(heard).toBe(4);
  });
});

describe('an agent that loses its model', () => {
  const waiting = { type: 'error', message: 'Reconnecting... waiting for network' } as const;

  test('may wait for the network three times in a row', () => {
    const transcript = new Transcript();
    // Gives undefined once the transcript no longer shows a notice.
    const wait = () => {
      expect(transcript.take(waiting, time)).toBe('reconnecting');
      return transcript.reconnecting?.attempt;
    };
    expect([wait(), wait()]).toEqual([1, 2]);
    // Any progress ends the row, so the count starts at 1 again.
    tell(transcript, 'item.started', { type: 'reasoning' });
    expect(transcript.view().reconnecting).toBeUndefined();
    expect([wait(), wait(), wait()]).toEqual([1, 2, 3]);
    expect(transcript.reconnecting).toEqual({
      attempt: 3,
      max: 3,
      waitingForNetwork: true,
      updatedAt: time,
    });
    // The fourth notice in a row is one too many: it is still recognised as a notice, but no try
    // is shown and the transcript says that they are used up.
    expect([wait(), transcript.reconnectExhausted]).toEqual([undefined, true]);
  });

  test('shows the tries that it counts itself, until the turn has failed', () => {
    // An endless limit is shown as a `max` of null. No time is given to `take` here, so
    // `updatedAt` is missing as well.
    const transcript = new Transcript({ maxNetworkReconnects: Number.POSITIVE_INFINITY });
    transcript.take(waiting);
    expect(transcript.reconnecting).toEqual({ attempt: 1, max: null, waitingForNetwork: true });
    transcript.take({ type: 'error', message: 'Reconnecting... 2/5' });
    // An unrelated error leaves the last notice standing.
    transcript.take({ type: 'error', message: 'Odd' });
    expect(transcript.reconnecting).toEqual({ attempt: 2, max: 5, waitingForNetwork: false });
    transcript.take({ type: 'turn.failed', error: { message: 'Connection failed: refused' } });
    const { reconnecting, networkReconnects, agentError, lastRawError } = transcript;
    // The count stays at 1 because `2/5` carries its own number and is not one of the waits
    // counted here. The user's text and the agent's raw words are kept side by side.
    expect({ reconnecting, networkReconnects, agentError, lastRawError }).toEqual({
      reconnecting: null,
      networkReconnects: 1,
      agentError: '无法连接模型服务（refused）。请检查接口地址与网络后重试。',
      lastRawError: 'Connection failed: refused',
    });
  });

  test('is diagnosed by the bridge to its own service alone', () => {
    const origin = 'https://lab.example';
    const diagnostic: ApiDiagnostic = { route: '/chat/completions', origin, reason: 'connect' };
    const message = bridgeErrorMessage(diagnostic);
    const transcript = new Transcript({ bridgeOrigin: origin });
    // The diagnosis is found even inside the parentheses of a notice, and the `Odd` error after it
    // does not remove it.
    transcript.take({ type: 'error', message: `Reconnecting... 1/5 (${message})` });
    transcript.take({ type: 'error', message: 'Odd' });
    expect(transcript.modelDiagnostic).toEqual(diagnostic);
    transcript.take({ type: 'turn.failed', error: { message } });
    expect(transcript.agentError).toContain('POST /chat/completions · https://lab.example');
    const usage = { input_tokens: 1, cached_input_tokens: 0, output_tokens: 1 };
    // A completed turn clears the diagnosis and the error of the tries before it.
    transcript.take({ type: 'turn.completed', usage });
    expect(transcript).toMatchObject({ modelDiagnostic: null, agentError: null, usage });
    // With another origin the same message is plain text: no diagnosis comes of it, and the user
    // reads it unchanged.
    const other = new Transcript({ bridgeOrigin: 'https://other.example' });
    other.take({ type: 'error', message });
    expect(other).toMatchObject({ modelDiagnostic: null, agentError: message });
  });
});

describe('a turn whose tools print 34 MB', () => {
  // A line has 17 characters, so a command prints 170,000 and the 200 of them 34 million. The
  // number in front tells the outputs apart.
  const outputOf = (command: number) => `${command}\n${'A line of output\n'.repeat(10_000)}`;
  const lineOf = (command: number) => {
    const item = { type: 'command_execution', aggregated_output: outputOf(command) };
    return JSON.stringify({ type: 'item.completed', item });
  };

  test('takes little memory while it lasts, and the latest is there whole', () => {
    const transcript = new Transcript();
    const before = usedMemory();
    for (let command = 0; command < 200; command++) transcript.push(lineOf(command));
    // Keeping every output whole would take about 34 MB, at one byte per character, and exceed
    // this bound.
    expect(usedMemory() - before).toBeLessThan(25_000_000);
    const outputs = transcript.activities.map((activity) => String(activity.aggregated_output));
    // The oldest output keeps its beginning and end around a note that it was folded; the `s` flag
    // lets `.*` run across lines.
    expect(outputs[0]).toMatch(/^0\nA line.*长输出已折叠.*output\n$/s);
    expect(outputs[199]).toBe(outputOf(199));
  });

  test('is there whole when it is read from its log', async () => {
    const lines = Array.from({ length: 200 }, (_, command) => lineOf(command));
    const notice = JSON.stringify({ type: 'error', message: 'Reconnecting... 1/5' });
    // The log has an empty line and ends in a notice, neither of which may disturb the result.
    const log = Buffer.from([...lines, '', notice].join('\n'));
    const view = (await Transcript.from(log)).view();
    // Even the first output is whole here: reading a stored log does not shorten what the live
    // transcript above would.
    expect(view.activities[0]?.aggregated_output).toBe(outputOf(0));
    expect(view).not.toHaveProperty('reconnecting');
  });
});

/**
 * The flag is set while the program runs, so `gc` is taken from a context created afterwards.
 * Collecting first keeps garbage from the parsed lines out of the measure.
 */
function usedMemory(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed;
}
