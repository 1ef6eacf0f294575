/*
 * Pins down how `compactTranscriptView` shortens a transcript: long texts lose their middle
 * wherever they are nested, long lists lose their oldest items, and a cut leaves no broken
 * character.
 */
import { expect, test } from 'vitest';
import { compactTranscriptView } from './compact-transcript.ts';

const marker = '\n...[长输出已折叠，完整日志见本机运行日志]...\n';
const long = 'x'.repeat(12_001);
/**
 * Of 12,001 characters the first 9,000 and the last 3,000 remain around the marker, so the result
 * is 12,000 characters plus the marker.
 */
const short = `${'x'.repeat(9000)}${marker}${'x'.repeat(3000)}`;

test.each([
  ['a text of 12,000 characters', { text: 'x'.repeat(12_000) }, { text: 'x'.repeat(12_000) }],
  ['a longer one', { text: long }, { text: short }],
  [
    'the output of a command',
    { aggregated_output: long, exit_code: 0 },
    { aggregated_output: short, exit_code: 0 },
  ],
  [
    'the reply of a tool',
    { result: { content: [{ type: 'text', text: long }] } },
    { result: { content: [{ type: 'text', text: short }] } },
  ],
  [
    'what another agent did',
    { type: 'subagent', activities: [{ command: long }] },
    { type: 'subagent', activities: [{ command: short }] },
  ],
])('a stored transcript holds %s in short', (_, activity, stored) => {
  expect(compactTranscriptView({ activities: [activity] }).activities).toEqual([stored]);
});

test('of a long list the newest items are kept', () => {
  const items = Array.from({ length: 601 }, (_, id) => ({ id }));
  // One item over 600 costs the timeline its first item, while the subagents keep all 601. Empty
  // activities are left out altogether.
  expect(compactTranscriptView({ timeline: items, subagents: items, activities: [] })).toEqual({
    timeline: items.slice(1),
    messages: [],
    tools: [],
    reasoning: [],
    subagents: items,
  });
});

test('no character is halved, nor left as half a one', () => {
  // Each emoji is two UTF-16 units. Starting at 1 leaves half a character in front and moves the
  // cut after 9,000 units into the middle of a pair.
  for (const start of [0, 1]) {
    const text = '😀'.repeat(7000).slice(start);
    const { messages } = compactTranscriptView({ messages: [text] });
    expect(String(messages[0]).isWellFormed()).toBe(true);
  }
});
