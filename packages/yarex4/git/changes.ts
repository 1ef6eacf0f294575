import { withOwnIndex } from './own-index.ts';
import type { GitProgram } from './program.ts';
import type { UserIndex } from './user-index.ts';

interface ChangesOptions {
  readTip: () => Promise<string | null>;
  userIndex: UserIndex;
  inPassing: boolean;
}

/** The files below `names` that really differ from HEAD. */
export async function findChanges(
  git: GitProgram,
  names: readonly string[],
  { readTip, userIndex, inPassing }: ChangesOptions,
): Promise<string[]> {
  const look = () => readStatus(git, names, { GIT_OPTIONAL_LOCKS: '0' });
  // On a full disk git cannot note what it saw, and says nothing at all.
  const listed = await (inPassing ? look() : readStatus(git, names).catch(look));
  if (listed.length === 0) return [];
  const tip = await readTip();
  const suspects = listed.length <= 100 ? listed : names; // more may not fit a command line
  const differing = await withOwnIndex(git, async (_, env) => {
    await git.run(['read-tree', tip ?? '--empty'], { env });
    return new Set(await readStatus(git, suspects, env));
  });
  // An interrupted commit left the others behind: the branch has them, the user's index has not.
  const stale = listed.filter((name) => !differing.has(name));
  if (tip) await userIndex.update(stale, tip);
  return listed.filter((name) => differing.has(name));
}

async function readStatus(
  git: GitProgram,
  names: readonly string[],
  env?: NodeJS.ProcessEnv,
): Promise<string[]> {
  const options = ['--porcelain=v1', '--no-renames', '--untracked-files=all', '-z'];
  const lines = git.lines(['status', ...options, '--', ...names], { env, separator: '\0' });
  return [...new Set(await Array.fromAsync(lines, (line) => line.slice(3)))];
}
