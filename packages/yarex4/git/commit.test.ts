/*
 * Runs commits and change checks on real repositories in temporary folders, and mostly judges the
 * result by what plain git commands print. A test writes files through `WorkTree`, commits them
 * through `Git`, then compares HEAD, the user's index and the working tree, which may all differ
 * on purpose. The later tests add trouble: staged work, rival commits, lock files and an index
 * that lags behind its branch.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { Git } from '#yarex4/git';
import { WorkTree } from './fixture.ts';

/** Commits as the record store does, on top of whatever is there. */
async function commit(git: Git, ...names: string[]): Promise<string> {
  // The tip is read anew at each call, so this helper does not run into `E_CONCURRENT` by itself;
  // the test of rival commits passes an old hash to `git.commit` directly.
  return git.commit(names, { message: 'change', expectedHead: await git.tip() });
}

async function readTracked(tree: WorkTree): Promise<string[]> {
  // With `-z` names come unquoted, so one with a newline or Chinese characters compares as
  // written; the last NUL leaves an empty string to filter out.
  const output = await tree.type('ls-tree', '-r', '-z', '--name-only', 'HEAD');
  return output.split('\0').filter(Boolean);
}

describe('a commit holds what was named, and nothing else', () => {
  // Each first name would mean something else to git as a pattern or an option: `a[1].txt` matches
  // `a1.txt`, `*` matches `b`, and `-A` would stage everything. The second name is the file that
  // such a reading would wrongly bring in.
  test.each([
    ['a[1].txt', 'a1.txt'],
    ['*', 'b'],
    ['-A', 'b'],
    [':(top)b', 'b'],
    ['研究 "一".md', 'b'],
    [' ', 'b'],
    ['a\nb', 'a'],
  ])('%j', async (name, other) => {
    const { tree, git } = await WorkTree.init();
    // The first round makes a commit without a parent, the second changes a file that HEAD already
    // has.
    for (const text of ['one', 'two']) {
      await tree.write(name, text);
      await tree.write(other, text);
      await commit(git, name);
      expect(await readTracked(tree)).toEqual([name]);
      expect(await git.changes([name, other])).toEqual([other]);
    }
  });

  test('removed files and folders count, names that never were do not', async () => {
    // With SHA-256 the hash has 64 digits, and so must the row of zeros that tells `update-ref`
    // that the branch does not exist yet.
    const { tree, git } = await WorkTree.init('--object-format=sha256');
    for (const name of ['gone/a', 'gone/b', 'kept/a', 'kept/b']) await tree.write(name, name);
    const revision = await commit(git, 'gone', 'kept', 'never', 'never/was');
    expect(revision).toMatch(/^git:sha256:[0-9a-f]{64}$/);
    expect(await readTracked(tree)).toEqual(['gone/a', 'gone/b', 'kept/a', 'kept/b']);
    await tree.remove('gone');
    await tree.remove('kept/a');
    // Names absent from the disk are taken out of the index: `gone` as a whole folder, `kept/a`
    // alone, while `never` matches nothing and must not fail.
    await commit(git, 'gone', 'kept/a', 'never');
    expect(await readTracked(tree)).toEqual(['kept/b']);
  });

  test('a file counts also when git was told to take it as unchanged', async () => {
    const { tree, git } = await WorkTree.init();
    await tree.write('a', 'one');
    await commit(git, 'a');
    // The flag makes git skip comparing the file with its index entry, so a commit that trusted it
    // would still hold `one`.
    await tree.type('update-index', '--assume-unchanged', 'a');
    await tree.write('a', 'two');
    await commit(git, 'a');
    expect(await tree.type('show', 'HEAD:a')).toBe('two');
  });

  test('a record counts also when the user ignores such files, but no other file', async () => {
    const { tree, git } = await WorkTree.init();
    await tree.write('.gitignore', '*.json\n');
    await tree.write('yarex/a.json', '{}');
    await tree.write('secret.json', '{}');
    await commit(git, 'yarex/a.json');
    expect(await readTracked(tree)).toEqual(['yarex/a.json']);
    // Only names below `yarex/` go through `update-index`, which pays no heed to ignore rules;
    // this one goes through `git add`, which refuses an ignored path.
    await expect(commit(git, 'secret.json')).rejects.toMatchObject({ code: 'E_GIT' });
  });

  test('without a change there is no commit, but for the first', async () => {
    const { tree, git } = await WorkTree.init();
    // Without a parent there is no tree to compare with, so even an empty tree is committed. The
    // next call finds the same tree and returns the parent's revision.
    const first = await commit(git, 'never');
    expect(await commit(git, 'never')).toBe(first);
    await tree.write('a', 'a');
    const second = await commit(git, 'a');
    expect(await commit(git, 'a')).toBe(second);
    expect(await tree.type('rev-list', '--count', 'HEAD')).toBe('2\n');
  });
});

test('what the user has staged stays staged, and out of the commits', async () => {
  const { tree, git } = await WorkTree.init();
  for (const name of ['gone', 'ours', 'theirs']) await tree.write(name, 'one');
  await commit(git, 'gone', 'ours', 'theirs');
  await tree.write('theirs', 'two');
  await tree.write('new', 'new');
  await tree.type('add', 'theirs', 'new');
  await tree.type('rm', '-q', '--cached', 'gone');
  // The second round starts from the index that the first one left, so it also shows that the
  // staged entries survived there. `gone` appears twice, as it is deleted in the index but still
  // on disk.
  for (const text of ['two', 'three']) {
    await tree.write('ours', text);
    await commit(git, 'ours');
    expect(await tree.type('show', '--format=', '--name-only')).toBe('ours\n');
    expect(await tree.type('status', '--short')).toBe('D  gone\nA  new\nM  theirs\n?? gone\n');
  }
});

describe('the branch moves only from where it was expected', () => {
  test('of several commits at once one lands, and the files of the others stay', async () => {
    const { tree, git } = await WorkTree.init();
    // Naming nothing makes an empty first commit, so that the rivals below all start from a real
    // hash.
    await commit(git);
    const expectedHead = await git.tip();
    const names = ['a', 'b', 'c', 'd'];
    for (const name of names) await tree.write(name, name);
    const attempts = names.map((name) => git.commit([name], { message: name, expectedHead }));
    const results = await Promise.allSettled(attempts);
    const landed = names.filter((_, index) => results[index]?.status === 'fulfilled');
    expect(landed).toHaveLength(1);
    expect(await readTracked(tree)).toEqual(landed);
    // The losers' files are untouched on disk and untracked in HEAD, so they are still reported as
    // changes.
    expect(await git.changes(names)).toEqual(names.filter((name) => !landed.includes(name)));
    await expect(git.commit(names, { message: 'late', expectedHead })).rejects.toMatchObject({
      code: 'E_CONCURRENT',
    });
  });

  test('a locked branch leaves everything as it was', async () => {
    const { tree, git } = await WorkTree.init('--initial-branch=main');
    await tree.write('a', 'one');
    const revision = await commit(git, 'a');
    await tree.write('a', 'two');
    await tree.write('.git/refs/heads/main.lock', '');
    // The branch has not moved, so git's own error comes through instead of `E_CONCURRENT`.
    await expect(commit(git, 'a')).rejects.toMatchObject({ code: 'E_GIT' });
    expect(await git.revision()).toBe(revision);
    expect(await tree.type('status', '--short')).toBe(' M a\n');
    expect(await readdir(join(tree.directory, '.sylvent/staging'))).toEqual([]);
  });
});

test('commits are by whoever is signed in, whatever the user has set', async () => {
  const { tree } = await WorkTree.init();
  // Such variables would win over a configured `user.name`, so the program has to set its own;
  // signing in then changes the author but not the committer.
  const environment = { ...tree.environment, GIT_AUTHOR_NAME: 'x', GIT_COMMITTER_NAME: 'y' };
  const git = new Git(tree.directory, { environment });
  await commit(git);
  expect(await tree.type('log', '-1', '--format=%an, %cn')).toBe('Sylvent, Sylvent\n');
  git.identity = { name: '王 小明', email: 'wang@home.invalid' };
  await tree.write('a', 'a');
  await commit(git, 'a');
  expect(await tree.type('log', '-1', '--format=%an, %cn')).toBe('王 小明, Sylvent\n');
});

test('large files go to Git LFS where the project says so', async () => {
  const { tree, git } = await WorkTree.init();
  // The attribute decides, not the size: `large` is five bytes, yet a pointer is committed. The
  // file on disk must still count as unchanged.
  await tree.write('.gitattributes', '*.bin filter=lfs -text\n');
  await tree.write('a.bin', 'large');
  await commit(git, '.gitattributes', 'a.bin');
  expect(await tree.type('show', 'HEAD:a.bin')).toMatch(/^version https:\/\/git-lfs/);
  expect(await git.changes(['a.bin'])).toEqual([]);
});

describe('changes', () => {
  test('are found whether staged, new or removed', async () => {
    const { tree, git } = await WorkTree.init();
    for (const name of ['a', 'b', 'c', 'd']) await tree.write(`yarex/${name}`, name);
    await commit(git, 'yarex');
    await expect(git.clean()).resolves.toBeUndefined();
    await tree.write('yarex/a', 'changed');
    await tree.write('yarex/b', 'changed');
    await tree.type('add', 'yarex/b');
    await tree.remove('yarex/c');
    await tree.write('yarex/records/新 1', 'new');
    await tree.write('yarex/records/2', 'new');
    await tree.write('elsewhere', 'new');
    // Five files count: `a`, `b`, `c` and the two records. `d` is unchanged and `elsewhere` lies
    // outside the default `yarex`. The message names three and gives the total.
    await expect(git.clean()).rejects.toMatchObject({
      code: 'W_DIRTY_WORKTREE',
      message:
        '研究路径有尚未提交的外部改动（yarex/a、yarex/b、yarex/c 等 5 个文件），未覆盖或自动提交它们。',
    });
  });

  test('a commit that the index did not follow is none, and the index is mended', async () => {
    const { tree, git } = await WorkTree.init();
    await tree.write('a', 'one');
    await tree.write('b', 'one');
    await commit(git, 'a', 'b');
    await tree.write('a', 'two');
    // The lock keeps the index from being written, but not the branch from moving, so the commit
    // succeeds and the index still holds `one`.
    await tree.write('.git/index.lock', ''); // as another program's, or one left by a crash
    await commit(git, 'a');
    await tree.remove('.git/index.lock');
    // HEAD and the file both say `two`, the index between them `one`, hence a difference on either
    // side.
    expect(await tree.type('status', '--short')).toBe('MM a\n');
    await tree.write('b', 'two');
    // Compared with HEAD itself only `b` differs; `a` is dropped from the answer and its index
    // entry brought up to date, as the next status shows.
    expect(await git.changes(['a', 'b'])).toEqual(['b']);
    expect(await tree.type('status', '--short')).toBe(' M b\n');
  });
});
