/*
 * Tries `gitRoot` on real folders in each state it tells apart: plain, root of a repository,
 * inside one, bare, missing, and with git itself out of reach.
 */
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { WorkTree } from './git/fixture.ts';
import { gitRoot } from './git-root.ts';

test('a folder is the root of a repository, or can become one', async () => {
  const tree = await WorkTree.create();
  const { directory } = tree;
  expect(await gitRoot(directory, tree)).toMatchObject({ directory, existing: false });
  await tree.type('init', '-q');
  // A link must lead to the same answer, since `gitRoot` resolves the folder before comparing it
  // with the top level that git reports.
  const link = `${directory} link`;
  await symlink(directory, link);
  expect(await gitRoot(link, tree)).toMatchObject({ directory, existing: true });
});

test('a folder inside a repository, or one without files of its own, is refused', async () => {
  const { tree } = await WorkTree.init();
  const inside = join(tree.directory, 'inside');
  const bare = join(tree.directory, '..', 'bare');
  await mkdir(inside);
  await tree.type('init', '-q', '--bare', bare);
  await expect(gitRoot(inside, tree)).rejects.toMatchObject({
    code: 'E_PATH',
    message: `所选目录位于已有仓库内，请明确使用仓库根目录：${tree.directory}`,
  });
  await expect(gitRoot(bare, tree)).rejects.toMatchObject({ code: 'E_GIT' });
  // Resolving the path fails before git is asked, so the file system's own code comes through.
  await expect(gitRoot(join(inside, 'missing'), tree)).rejects.toMatchObject({ code: 'ENOENT' });
});

// If a git that cannot start counted as "no repository", this existing one would be reported as
// `existing: false`.
test('without git nothing is taken for an empty folder', async () => {
  const { tree } = await WorkTree.init();
  const environment = { ...tree.environment, PATH: '/nowhere' };
  await expect(gitRoot(tree.directory, { environment })).rejects.toMatchObject({ code: 'E_GIT' });
});
