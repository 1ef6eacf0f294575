/*
 * Checks summarizePlans with small plans and runs, from no plan at all to a newest run that failed
 * after an assessed one. Times are single digits, which sort as strings just as real times do.
 */
import { expect, test } from 'vitest';
import { type Plan, type Run, summarizePlans } from './experiment-outcome.ts';

const run = (time: string, status: string, ...conclusions: Run['conclusions']): Run => ({
  time,
  status,
  conclusions,
});
/**
 * Plans are not from a source by default; a case that needs one overrides the field.
 */
const plan = (createdAt: string, ...runs: Run[]): Plan => ({ createdAt, fromSource: false, runs });

// Each row has a name, the plans and the expected outcome. Where one plan was run later, the last
// runs are at 3 and 2, so the first plan wins although it was created earlier.
test.each<[string, readonly Plan[], object | null]>([
  ['nothing was planned', [], null],
  ['nothing was run', [plan('1')], { status: 'draft' }],
  [
    'a paper tells of it',
    [{ ...plan('1'), fromSource: true }, plan('2')],
    { status: 'draft', fromSource: true },
  ],
  [
    'one plan was run later',
    [plan('1', run('3', 'failed')), plan('2', run('2', 'completed'))],
    { status: 'failed' },
  ],
  [
    'a run waits, and an earlier one was assessed',
    [
      plan('1', run('1', 'completed', 'supports'), run('2', 'queued')),
      plan('2', run('3', 'completed')),
    ],
    { status: 'queued', verdict: 'supports', conclusions: { supports: 1 } },
  ],
  [
    'one assessment refutes it',
    [plan('1', run('1', 'completed', 'supports', 'refutes', 'supports', 'supports'))],
    { status: 'completed', verdict: 'refutes', conclusions: { supports: 3, refutes: 1 } },
  ],
  [
    'the newest run failed',
    [plan('1', run('1', 'completed', 'weakens'), run('2', 'timed-out'))],
    { status: 'timed-out', verdict: 'weakens', conclusions: { weakens: 1 }, recentFailed: true },
  ],
])('the outcome of an experiment when %s', (_, plans, outcome) => {
  expect(summarizePlans(plans)).toEqual(outcome);
});
