/*
 * Starts from one running run and applies a single kind of change per row, to pin down which
 * changes may travel as appended text and which need the whole run.
 */
import { expect, test } from 'vitest';
import type { RunView } from '#rules/presentation/run-view';
import { canSendTextDelta } from './text-delta.ts';

/**
 * The phase is an object, so the row that tells it again with a new but equal one passes only if
 * the comparison is deep.
 */
const run: RunView = {
  id: 'run',
  conversation: 'start',
  status: 'running',
  createdAt: '',
  summary: 'Yes',
  messages: [{ id: 'm', text: 'Yes' }],
  activities: [{ id: 'a', status: 'running' }],
  timeline: [],
  hostPhase: { kind: 'transfer' },
};
const more = { messages: [{ id: 'm', text: 'Yes, it' }] };

// Several rows leave just one check to refuse them. 'No, it is' is longer than 'Yes' but does not
// begin with it, and the row with one message more ends in the same id with longer text, so only
// the count gives it away.
test.each<[string, Partial<RunView>, boolean]>([
  ['more text', more, true],
  ['more text and summary', { ...more, summary: 'Yes, it' }, true],
  ['the same phase, told again', { ...more, hostPhase: { kind: 'transfer' } }, true],
  ['no text', {}, false],
  ['other text', { messages: [{ id: 'm', text: 'No, it is' }] }, false],
  ['another summary', { ...more, summary: 'No' }, false],
  ['another message', { messages: [{ id: 'n', text: 'Yes, it' }] }, false],
  ['one message more', { messages: [...run.messages, { id: 'm', text: 'Yes, it' }] }, false],
  ['an activity that ended', { ...more, activities: [{ id: 'a', status: 'completed' }] }, false],
  ['one activity more', { ...more, activities: [...run.activities, { id: 'b' }] }, false],
  ['a question', { ...more, pendingPathApprovals: [{}] }, false],
  ['a warning', { ...more, warnings: ['Slow'] }, false],
  ['another phase', { ...more, hostPhase: { kind: 'remote-command' } }, false],
  ['the end', { ...more, status: 'completed' }, false],
])('a run with %s is sent as text alone: %3$s', (_, change, isText) => {
  expect(canSendTextDelta(run, { ...run, ...change })).toBe(isText);
});

// In the second row the status is 'queued' both before and after, so it is refused for not being a
// running one, not for having changed.
test.each<[string, RunView | undefined, Partial<RunView>]>([
  ['the page does not have', undefined, {}],
  ['waits', { ...run, status: 'queued' }, { status: 'queued' }],
])('a run that %s is sent whole', (_, before, change) => {
  expect(canSendTextDelta(before, { ...run, ...more, ...change })).toBe(false);
});
