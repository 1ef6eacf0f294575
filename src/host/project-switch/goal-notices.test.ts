/*
 * Pins how goalNotice chooses status and title from an event and an outcome, and when it returns
 * null instead of a notice.
 */
import { expect, test } from 'vitest';
import { goalNotice } from './goal-notices.ts';

test.each([
  ['completed', 'achieved', 'success', '目标已达成'],
  ['completed', 'falsified', 'warning', '目标已证伪止损'],
  ['completed', null, 'success', '目标已停止'],
  ['stopped', 'cancelled', 'info', '目标已停止'],
  ['stopped', 'falsified', 'info', '目标已证伪止损'],
  ['limit_reached', 'limit_reached', 'warning', '目标已达上限'],
  ['paused', null, 'warning', '目标已暂停，等待确认'],
  ['failed', 'failed', 'error', '目标已停止'],
])('a goal that is %s with the outcome %s', (event, outcome, status, title) => {
  // The empty summary makes the message fall back to currentPhase, which is why every row expects
  // 'B' below.
  const goal = { title: 'A', progress: { outcome, summary: '', currentPhase: 'B' } };
  expect(goalNotice(goal, event)).toEqual({
    kind: 'goal',
    status,
    title: `${title}：A`,
    message: 'B',
  });
});

test('a goal that goes on is no news', () => {
  expect(goalNotice({ title: 'A' }, 'progress')).toBeNull();
  expect(goalNotice(null, 'stopped')).toBeNull();
});
