/*
 * Judges cards in a laboratory that is opened anew for each test, and looks at both results: the
 * assessment that was saved and the status that the card has afterwards. The tests follow the
 * three ways an assessment can go: it sets the status, it is saved without touching the status, or
 * it is refused before anything is written.
 */
import { expect, test } from 'vitest';
import { referToVersion } from '#research/records/version-reference';
import { type AssessmentInput, assess } from './assessments.ts';
import { addMaterial } from './materials.ts';
import { Laboratory } from './observations/fixture.ts';

async function open() {
  const laboratory = await Laboratory.open();
  const { research } = laboratory;
  // Supplies a supporting conclusion, so a test names one only where it needs another.
  const judge = (input: Partial<AssessmentInput> & { cardId: string }) =>
    assess(research, { conclusion: 'supports', reasoning: '因为', ...input });
  const bytes = Buffer.from('a');
  const addSource = (name: string) => addMaterial(research, { name, bytes });
  return { laboratory, research, judge, addSource };
}

test('a planned experiment grounds the status of a hypothesis', async () => {
  const { laboratory, research, judge } = await open();
  const card = await laboratory.claim('A');
  const plan = await laboratory.plan(card);
  const run = await laboratory.run(plan);
  const seen = await laboratory.observe({ executionId: run.id });
  // The evidence is a mean without a run of its own. Its plan is found only by following
  // `observationIds` down to the observation made in the run.
  const mean = { basis: 'derived', method: '平均', observationIds: [seen.id] } as const;
  const { id } = await laboratory.observe(mean);
  // A new version that claims the same
  const record = await research.native(card.id);
  const body = { ...record.body, importance: 5 };
  await research.mutate(() => research.saveRecord({ ...record, body }, { previous: record }));
  const { assessment, node } = await judge({
    cardId: card.id,
    observationIds: [id],
    experimentId: plan.id,
    reasoning: `见 [实验](qel:${plan.id})`,
    status: 'supported',
  });
  expect(assessment).toMatchObject({
    method: 'empirical',
    criteria: [
      { task: 'criteria-1', ids: ['better'], observations: ['evidence-1'], timing: 'preplanned' },
    ],
  });
  expect(node).toMatchObject({ id: card.id, status: 'supported' });
  // The card was saved again after it was planned, yet the subject is the version that the plan
  // named, since the claim is the same. The list must also match in length: the link to the plan
  // in the reasoning adds no further reference.
  const { refs } = await research.native(assessment.id);
  expect(refs).toMatchObject([
    { key: 'subject', target: { revision: card.revision } },
    { key: 'criteria-1', target: { revision: plan.revision } },
    { key: 'evidence-1' },
  ]);
});

test('what only repeats the sources of a card does not change its status', async () => {
  const { laboratory, research, judge, addSource } = await open();
  const own = await addSource('own');
  const source = { id: own.id, key: 'source', rel: 'source' };
  const card = await laboratory.claim('A', [await referToVersion(research, source)]);
  const declare = async (sourceId: string) =>
    (await laboratory.observe({ basis: 'declared', sourceId })).id;
  // Declared from the same material that the card cites, so it can tell nothing new.
  const echo = await declare(own.id);
  const { unchanged, node } = await judge({
    cardId: card.id,
    observationIds: [echo],
    status: 'supported',
  });
  expect(unchanged).toMatch(/^评估已保存，状态未改：/);
  expect(node).toBeUndefined();
  // One observation from another material is enough: evidence counts as an echo only if all of it
  // goes back to the card's own sources.
  const other = await declare((await addSource('other')).id);
  const tested = await judge({
    cardId: card.record,
    observationIds: [echo, other],
    conclusion: 'refutes',
    status: 'refuted',
  });
  expect(tested).toMatchObject({ card: card.record, node: { status: 'refuted' } });
});

test('a proof rests on the material that gives it', async () => {
  const { laboratory, research, judge, addSource } = await open();
  const card = await laboratory.claim('A');
  const refs = [{ id: (await addSource('a')).id, locator: { page: 2 } }];
  const proof = { cardId: card.id, method: 'proof', refs } as const;
  const { assessment, node } = await judge({ ...proof, status: 'proven' });
  expect(node).toMatchObject({ status: 'proven' });
  // There are no observations, so the cited material takes the first evidence number and keeps its
  // page.
  const cited = (await research.native(assessment.id)).refs;
  expect(cited).toMatchObject([
    { key: 'subject' },
    { key: 'evidence-1', rel: 'proof', locator: { page: 2 } },
  ]);
  // The status is compared with the conclusion before the first mutation, so a refused judgement
  // must leave the head where it was.
  const { head } = research;
  const wrong = judge({ ...proof, conclusion: 'weakens', status: 'proven' });
  await expect(wrong).rejects.toThrow('状态与评估结论不符。');
  expect(research.head).toBe(head);
});
