/*
 * Exercises how observations are recorded on each of three bases: a run, a source and earlier
 * observations. Each test opens its own laboratory, saves the plans, runs or materials that it
 * needs, and then checks the saved references, the returned view or the message of a refusal.
 */
import { expect, test } from 'vitest';
import { addMaterial } from './materials.ts';
import { Laboratory } from './observations/fixture.ts';
import type { ObservationInput } from './observations.ts';

test('an observation cites the files of the run in which it was made', async () => {
  const laboratory = await Laboratory.open();
  const plan = await laboratory.plan(await laboratory.claim('A'));
  const run = await laboratory.run(plan, { paths: ['out/a.csv', 'out/b.csv', 'output.csv'] });
  // Cited files come in the order of the run, outputs before the log, whatever order was asked
  // for. `out//` loses its trailing slashes and is compared as `out/`, so it covers both files of
  // the folder but not `output.csv`.
  const cases: [paths: string[], cited: string[]][] = [
    [[], []],
    [
      ['run.log', 'out/b.csv'],
      ['out/b.csv', 'run.log'],
    ],
    [['out//'], ['out/a.csv', 'out/b.csv']],
  ];
  for (const [paths, cited] of cases) {
    const { id, record } = await laboratory.observe({ executionId: run.id, paths });
    const { refs } = await laboratory.research.native(record);
    // Keys are numbered anew among the cited files: `out/b.csv` is `output-2` in the run, yet
    // `output-1` in an observation that cites it first.
    expect(refs.map(({ key, locator }) => [key, locator?.path])).toEqual([
      ['execution', undefined],
      ...cited.map((path, index) => [`output-${index + 1}`, path]),
    ]);
    expect(laboratory.research.graph.entity(id)?.type).toBe('observation');
  }
});

test('what a source says and what follows from it are observations, too', async () => {
  const laboratory = await Laboratory.open();
  const source = await addMaterial(laboratory.research, { name: 'a.txt', bytes: Buffer.from('5') });
  const measurements = [{ name: '准确率', value: '0.5' }];
  const declared = await laboratory.observe({
    basis: 'declared',
    sourceId: source.id,
    locator: { lines: '1' },
    measurements,
    method: '',
  });
  expect(declared).toMatchObject({
    basis: 'declared',
    measurements,
    sourceLocator: { lines: '1' },
  });
  // An empty text has no length, so the member is left out instead of being stored as ''.
  expect(declared).not.toHaveProperty('method');
  const derived = { basis: 'derived', method: '平均', observationIds: [declared.id] } as const;
  // `inputs` holds keys of references, not the ids that were passed in.
  expect(await laboratory.observe(derived)).toMatchObject({ inputs: ['input-1'] });
});

test('what proves nothing is refused', async () => {
  const laboratory = await Laboratory.open();
  const { research } = laboratory;
  const plan = await laboratory.plan(await laboratory.claim('A'));
  const running = await laboratory.run(plan, { state: 'running' });
  const trial = await laboratory.run(plan, { mode: 'trial' });
  const run = await laboratory.run(plan, { paths: ['output.csv'] });
  const original = await addMaterial(research, { name: 'a', bytes: Buffer.from('a') });
  // Being derived from another material is what makes this one a reading copy, which cannot serve
  // as a source.
  await addMaterial(research, { name: 'b', bytes: Buffer.from('b'), derivedFrom: original.id });
  const copy = [...research.context.records.values()].find(({ body }) => body.title === 'b');
  // The first three fail on the execution itself: a plan is no execution, one run is not over, one
  // is a trial. `out` names no folder here, as the only output is `output.csv`. An empty path is
  // compared as `/`, with which no path of the run begins, so it does not stand for all files.
  const cases: [Partial<ObservationInput>, message: string][] = [
    [{ executionId: plan.id }, '实测观测需要包含结果的已结束执行版本。'],
    [{ executionId: running.id }, '实测观测需要包含结果的已结束执行版本。'],
    [{ executionId: trial.id }, '这是一次试跑，只用于估算正式执行的耗时与费用，不能作为观测依据。'],
    [{ executionId: run.id, paths: ['out'] }, '这次执行的产物里没有 out。'],
    [{ executionId: run.id, paths: [''] }, '这次执行的产物里没有 。'],
    [{ basis: 'declared', sourceId: copy?.id }, '阅读副本不能直接作为出处，请引用它的原件材料。'],
    [{ basis: 'derived', observationIds: ['a'] }, '对象标识格式不对或不存在：a'],
  ];
  for (const [input, message] of cases) {
    await expect(laboratory.observe(input)).rejects.toThrow(message);
  }
});
