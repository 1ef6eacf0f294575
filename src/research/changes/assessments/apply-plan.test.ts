/*
 * Varies one formal run of one plan and checks when its criteria still count as set beforehand. A
 * single ground that the plan did not foresee makes them posthoc, but only if it belongs to
 * evidence from the plan's runs.
 */
import { expect, test } from 'vitest';
import { applyPlan, type Ground } from './apply-plan.ts';

const plan = {
  version: 'plan',
  criteria: [{ id: 'better', subject: 'claim' }],
  inputs: ['known'],
};
const run = { plan: 'plan', isFormal: true };
const seen: Ground = { evidence: 'a', observation: 'seen', run };

test.each<[string, Ground[], subject: string, timing: string]>([
  ['a formal run', [seen], 'claim', 'preplanned'],
  ['an earlier claim', [seen], 'changed claim', 'posthoc'],
  ['a provisional result', [{ ...seen, run: { ...run, isFormal: false } }], 'claim', 'posthoc'],
  [
    'what the plan took for given',
    [seen, { evidence: 'a', observation: 'known' }],
    'claim',
    'preplanned',
  ],
  ['what a source says besides', [seen, { evidence: 'a', observation: 'new' }], 'claim', 'posthoc'],
  ['another plan', [seen, { ...seen, run: { ...run, plan: 'other' } }], 'claim', 'posthoc'],
  ['other evidence', [seen, { evidence: 'b', observation: 'new' }], 'claim', 'preplanned'],
])('criteria applied to %s', (_, grounds, subject, timing) => {
  // In each row only evidence `a` comes from a run of this plan, so `b` is not listed even where
  // it is present.
  const use = { ids: ['better'], observations: ['a'], timing };
  expect(applyPlan(plan, { grounds, subject })).toEqual(use);
});
