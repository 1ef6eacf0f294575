/**
 * One card edit beside the same commit made by bare git, in a small and a grown project.
 * Run: node bench/apply.ts [records …]
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { promisify } from 'node:util';
import { recordPath } from '#yarex4/format';
import { YarexRepository } from '#yarex4/repository';

const sizes = process.argv.slice(2).map(Number);
const rounds = 15;

for (const size of sizes.length > 0 ? sizes : [10, 1_000, 10_000]) {
  const home = await mkdtemp(join(tmpdir(), 'sylvent-bench-'));
  // With a home of its own and no system-wide settings, git does not pick up the user's
  // configuration, such as hooks or signing, which would distort the times. That is also why the
  // bare commit below has to name its author.
  const environment = { ...process.env, HOME: home, GIT_CONFIG_NOSYSTEM: '1' };
  const git = (...args: string[]) =>
    promisify(execFile)('git', args, { cwd: join(home, 'project'), env: environment });
  try {
    const repository = await YarexRepository.init(join(home, 'project'), { environment });
    const ids = Array.from({ length: size }, () => randomUUID());
    await repository.apply({ records: ids.map(card) });
    // Packs the objects of the big first commit before any timing starts.
    await git('gc', '-q');

    const edit = await median(async (round) => {
      // With 10 records, round 10 comes back to the card of round 0. The text carries the number
      // of the round, so it is a change even then.
      const id = ids[round % size] as string;
      // Read within the timed task, so its cost counts as part of the edit.
      const expectedRevision = (await repository.git.revision()) as string;
      await repository.update(id, { body: { content: `edit ${round}` } }, { expectedRevision });
    });
    const bare = await median(async (round) => {
      const name = recordPath(ids[(round + 1) % size] as string);
      const file = join(home, 'project', name);
      // One more space before the key changes the bytes but not the meaning of the JSON. Without a
      // change git would refuse the commit and the round would fail. With 10 records, round 10
      // meets the card of round 0 again and adds a second space.
      await writeFile(file, (await readFile(file, 'utf8')).replace('"content"', ' "content"'));
      await git('add', name);
      await git('-c', 'user.name=b', '-c', 'user.email=b@b.invalid', 'commit', '-qm', 'edit');
    });
    console.log(
      `${size} records: edit ${edit.toFixed(1)} ms, bare git ${bare.toFixed(1)} ms, ratio ${(edit / bare).toFixed(2)}`,
    );
  } finally {
    await rm(home, { recursive: true });
  }
}

function card(id: string, index: number) {
  const body = { title: `Card ${index}`, content: 'What is known so far. '.repeat(20) };
  return { id, type: 'card', refs: [], body };
}

async function median(task: (round: number) => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await task(round);
    times.push(performance.now() - start);
  }
  // The median: of 15 sorted times the one at index 7, so that a few slow rounds do not move the
  // result.
  return times.sort((a, b) => a - b)[rounds >> 1] as number;
}
