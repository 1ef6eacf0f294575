import { describe, expect, test } from 'vitest';
import { briefActivity, briefRun } from './run-briefs.ts';

const long = 'x'.repeat(600);
const start = `${'x'.repeat(500)}…`;
const end = `…${'x'.repeat(500)}`;
/** As JSON it has as many characters as asked for. */
const sized = (length: number) => ({ a: 'x'.repeat(length - 8) });
const canvas = (...operations: unknown[]) => ({
  tool: 'batch_canvas',
  arguments: { operations: [...operations, ...Array(39).fill({ content: long })] },
});

describe('of an activity a page keeps', () => {
  test.each([
    ['no reply of a tool', { result: 'ok' }, { partial: true }],
    ['short arguments', { arguments: sized(500) }, { arguments: sized(500) }],
    ['no long arguments', { arguments: sized(501) }, { partial: true }],
    ['the start of a command', { command: long }, { command: start, partial: true }],
    ['no command that is no text', { command: [long] }, { partial: true }],
    [
      'the start of texts',
      { input: long, output: long },
      { input: start, output: start, partial: true },
    ],
    ['an output that is no text', { output: { a: 1 } }, { output: { a: 1 } }],
    [
      'the end of an output',
      { aggregated_output: long },
      { aggregated_output: end, partial: true },
    ],
    [
      'whole characters',
      { command: `${long.slice(101)}📄${long}` },
      { command: `${long.slice(101)}…`, partial: true },
    ],
    [
      'whole characters at the end',
      { aggregated_output: `📄${long.slice(101)}` },
      { aggregated_output: `…${long.slice(101)}`, partial: true },
    ],
    [
      'what a subagent said and the like of what it did',
      { type: 'subagent', messages: [long], activities: [{ id: 'b', result: 1 }] },
      { type: 'subagent', messages: [long], activities: [{ id: 'b', partial: true }] },
    ],
    [
      'the number and first title of canvas operations',
      canvas({ title: ' ', patch: { title: ` ${long}` }, label: 'label' }),
      {
        tool: 'batch_canvas',
        arguments: { operationsCount: 40, firstTitle: 'x'.repeat(60) },
        partial: true,
      },
    ],
    [
      'only their number when none has a title',
      canvas(null),
      { tool: 'batch_canvas', arguments: { operationsCount: 40 }, partial: true },
    ],
  ])('%s', (_, activity, brief) => {
    expect(briefActivity({ id: 'a', ...activity })).toEqual({ id: 'a', ...brief });
  });
});

test('a run without activities stays as it is', () => {
  const run: { id: string; activities?: [] } = { id: 'run' };
  expect(briefRun(run)).toBe(run);
});
