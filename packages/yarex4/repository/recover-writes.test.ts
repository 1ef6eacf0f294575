/*
 * Checks that opening a research repairs what a killed program left behind. A child process
 * changes files through the real code and kills itself before or after its commit; the test then
 * opens the project and looks at the files. Another pair of cases plants a lock of the index by
 * hand, to see that only one of our own making is removed.
 */
import { spawnSync } from 'node:child_process';
import { link, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { thisProcess } from '#system/process-identity';
import { recordPath } from '#yarex4/format';
import { card, Project } from './fixture.ts';

/**
 * No record has this id, so writing it adds a file instead of changing one.
 */
const fresh = '00000000-0000-4000-8000-000000000001';

/** Another program that is killed while it changes files: before its commit stands, or after. */
function killWhileWriting(project: Project, { written, removed, committed = false }: Killed) {
  // The kill stands inside the callback, so nothing that `changeFiles` or `mutate` would do
  // afterwards takes place. SIGKILL cannot be caught, so no cleanup in the child runs either.
  const program = `
    import { YarexRepository } from '#yarex4/repository';
    import { changeFiles } from '#yarex4/repository/file-changes';
    const { directory, written, removed, committed } = ${JSON.stringify({ ...project, written, removed, committed })};
    const research = await YarexRepository.open(directory);
    await research.mutate(() => changeFiles(directory, async (files) => {
      await files.write(written.map((name) => [name, 'half']));
      await files.remove(removed);
      const expectedHead = await research.git.tip();
      if (committed) await research.git.commit([...written, ...removed], { message: 'x', expectedHead });
      process.kill(process.pid, 'SIGKILL');
    }));`;
  // Waits until the child has ended, so its process is gone when the project is opened again.
  const { signal, stderr } = spawnSync(
    process.execPath,
    ['--input-type=module', '--eval', program],
    { env: project.environment, encoding: 'utf8' },
  );
  // A program that failed earlier has no signal; its error output is then shown as the message.
  expect(signal, stderr).toBe('SIGKILL');
}

interface Killed {
  readonly written: readonly string[];
  readonly removed: readonly string[];
  /**
   * True lets the commit go through before the kill.
   */
  readonly committed?: boolean;
}

describe('after a program was killed in the middle of a change', () => {
  test('the research is as it was before, and can be changed', async () => {
    const project = await Project.create();
    const research = await project.init();
    const [a, b] = [
      await research.create('card', card('一')),
      await research.create('card', card('二')),
    ];
    const before = await project.files();
    // Covers the three kinds of change at once: `a` is overwritten, `fresh` is added and `b` is
    // removed.
    killWhileWriting(project, {
      written: [recordPath(a.record.id), recordPath(fresh)],
      removed: [recordPath(b.record.id)],
    });
    const again = await project.open();
    expect(await project.files()).toEqual(before);
    // Would fail if the dead writer's lock still stood.
    await again.create('card', card('三'));
  });

  test.each([
    ['its lock of the index goes', true],
    ['that of a command of git stays', false],
  ])('%s', async (_, isOurs) => {
    const project = await Project.create();
    await project.init();
    // This process has ended by the time the call returns, which yields the number of a process
    // that is no longer running.
    const { pid } = spawnSync('git', ['--version']);
    const mark = '.sylvent/staging/index-lock-1';
    await project.write(mark, JSON.stringify({ ...thisProcess(), pid }));
    const lock = join(project.directory, '.git/index.lock');
    // A hard link shares inode and device with the mark, and by these the recovery knows its own
    // lock. The file written in the other case has an inode of its own and must stay.
    if (isOurs) await link(join(project.directory, mark), lock);
    else await writeFile(lock, '');
    await project.open();
    const found = await stat(lock).catch(() => null);
    expect(found === null).toBe(isOurs);
  });

  test('a commit that stood stays', async () => {
    const project = await Project.create();
    const research = await project.init();
    const { record } = await research.create('card', card('一'));
    killWhileWriting(project, {
      written: ['a.txt'],
      removed: [recordPath(record.id)],
      committed: true,
    });
    const again = await project.open();
    expect((await again.context()).records.size).toBe(0);
    // The content `half` is what was committed, so it is the right state and not a leftover.
    expect((await project.files())['a.txt']).toBe('half');
    expect(await again.git.changes()).toEqual([]);
  });
});
