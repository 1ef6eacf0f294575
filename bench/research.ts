/**
 * Opening a project, reading its board and editing a card, in small and grown projects with 2,000
 * turns. Run: node bench/research.ts [records …]
 */
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { YarexResearch } from '#research/yarex-research';
import { GrownProject } from './grown-project.ts';

const sizes = process.argv.slice(2).map(Number);

for (const records of sizes.length > 0 ? sizes : [100, 1_000, 10_000]) {
  await using project = await GrownProject.create({ records, turns: 2_000, edits: records / 4 });
  console.log(`${records} records, 2000 turns`);
  const open = () => YarexResearch.open(project.directory, project);
  await measure('open for the first time', open);
  const research = await measure('open again', open);
  await measure('read the board', () => research.board());
  await measure('read it again', () => research.board());
  const [id = ''] = project.ids;
  for (const round of [1, 2, 3]) {
    const patch = { content: `edit ${round}` };
    await measure(`edit a card (${round})`, () => research.updateCard(id, { patch }));
    await measure('  and read the board', () => research.board());
  }
}

/** Tells also how long the program was deaf to others meanwhile. */
async function measure<Result>(name: string, task: () => Promise<Result>): Promise<Result> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  const result = await task();
  const time = performance.now() - start;
  delay.disable();
  const pause = (delay.max / 1e6).toFixed(0);
  console.log(`  ${name.padEnd(26)} ${time.toFixed(0).padStart(6)} ms, longest pause ${pause} ms`);
  return result;
}
