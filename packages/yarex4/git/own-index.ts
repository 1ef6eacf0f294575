import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { safePath } from '#yarex4/safe-path';
import type { GitProgram } from './program.ts';

/** Lends a temporary index, so that what the user has staged is neither committed nor lost. */
export async function withOwnIndex<T>(
  git: GitProgram,
  use: (file: string, env: NodeJS.ProcessEnv) => Promise<T>,
): Promise<T> {
  const name = `.sylvent/staging/index-${randomUUID()}`;
  const file = await safePath(git.directory, name, { parents: true });
  try {
    return await use(file, { GIT_INDEX_FILE: file });
  } finally {
    const leftovers = [file, `${file}.lock`].map((path) => rm(path, { force: true }));
    await Promise.allSettled(leftovers); // one left behind does no harm, a false failure would
  }
}
