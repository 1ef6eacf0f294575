import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { withOwnIndex } from './own-index.ts';
import { fromInput, type GitProgram } from './program.ts';
import type { UserIndex } from './user-index.ts';

interface CommitMaker extends GitProgram {
  treeOf(commit: string): Promise<string>;
  commitTree(
    tree: string,
    options: { parents: readonly string[]; message: string },
  ): Promise<string>;
}

interface CommitOptions {
  message: string;
  /** The commit at which the branch must still be; null for a branch without commits. */
  parent: string | null;
  userIndex: UserIndex;
}

/** Commits these names as they lie in the working tree; null when nothing differs. */
export function commitNames(
  git: CommitMaker,
  names: readonly string[],
  { message, parent, userIndex }: CommitOptions,
): Promise<string | null> {
  return withOwnIndex(git, async (index, env) => {
    const copied = parent !== null && (await userIndex.copyTo(index, parent));
    if (!copied) await git.run(['read-tree', parent ?? '--empty'], { env });
    await stage(git, names, env);
    const tree = (await git.run(['write-tree'], { env })).trim();
    if (parent && tree === (await git.treeOf(parent))) return null;

    const made = git.commitTree(tree, { parents: parent ? [parent] : [], message });
    // Starting git takes longest: this one starts now, and waits for the name of the commit.
    const input = made.then((hash) => `update HEAD ${hash} ${parent ?? '0'.repeat(hash.length)}\n`);
    // A commit that somebody makes from the old index would take back what this one brings.
    const release = await insist(() => userIndex.lock());
    let isUpToDate = false;
    try {
      await git.run(['update-ref', '--stdin'], { input });
      const commit = await made;
      if (release) isUpToDate = await userIndex.replace({ index, copied, names, commit });
    } finally {
      await release?.();
    }
    const commit = await made;
    // The commit has landed: where the index stays locked, `findChanges` mends it later.
    if (!isUpToDate) await insist(() => userIndex.update(names, commit));
    return commit;
  });
}

/**
 * Files of the record are always part of it, also where the user ignores `*.json`, and there may be
 * thousands, which `git add` would each compare with every file. It takes the user's own files.
 */
async function stage(git: GitProgram, names: readonly string[], env: NodeJS.ProcessEnv) {
  const entries = await Promise.all(
    names.map((name) => lstat(join(git.directory, name)).catch(nothingIfMissing)),
  );
  const { absent, record, other } = Object.groupBy(names, (name, index) => {
    const entry = entries[index];
    if (!entry) return 'absent';
    return entry.isFile() && name.startsWith('yarex/') ? 'record' : 'other';
  });
  const run = (files: readonly string[] | undefined, args: readonly string[]) =>
    files && git.run(args, { env, input: files.join('\0') });
  await run(absent, ['rm', '-rfq', '--cached', '--ignore-unmatch', ...fromInput]);
  await run(record, ['update-index', '--add', '-z', '--stdin']);
  await run(other, ['-c', 'core.preloadIndex=false', 'add', '-A', ...fromInput]);
}

async function insist<Result>(task: () => Promise<Result>): Promise<Result> {
  for (const wait of [100, 200, 300]) {
    const result = await task();
    if (result) return result;
    await sleep(wait);
  }
  return task();
}
