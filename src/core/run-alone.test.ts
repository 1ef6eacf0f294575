/*
 * Lets real processes compete for one file, since the queue inside a process cannot show that the
 * lock between processes holds. Afterwards it checks that a failing task does not block the next.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { runAlone } from './run-alone.ts';

test('several processes count in one file and lose nothing', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'run-alone-'));
  try {
    const file = join(folder, 'count');
    await writeFile(file, '0');
    // Named as an unfinished write of count would be, so the first task to run has to remove it.
    await writeFile(join(folder, `.count.${randomUUID()}.tmp`), 'of one who was killed');
    const script = `
      import { readFile, writeFile } from 'node:fs/promises';
      import { runAlone } from '#core/run-alone';
      const task = async () => writeFile(process.argv[1], String(Number(await readFile(process.argv[1], 'utf8')) + 1));
      await Promise.all(Array.from({ length: 10 }, () => runAlone(process.argv[1], { what: 'count', task })));`;
    // Code given by --eval resolves its imports from the working directory, which must therefore
    // lie inside this package.
    const count = () =>
      promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script, file], {
        cwd: new URL('.', import.meta.url),
      });
    // Three processes add ten each; two that read the same number would leave less than 30.
    await Promise.all([count(), count(), count()]);
    expect(await readFile(file, 'utf8')).toBe('30');
    expect(await readdir(folder)).toEqual(['count']);
    // Both are asked for before either is awaited, so the second waits behind one that fails.
    const failing = runAlone(file, { what: 'count', task: async () => Promise.reject('no') });
    const next = runAlone(file, { what: 'count', task: async () => 'next' });
    await expect(failing).rejects.toBe('no');
    expect(await next).toBe('next');
  } finally {
    await rm(folder, { recursive: true });
  }
});
