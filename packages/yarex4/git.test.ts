/*
 * Runs the `Git` class against real repositories in temporary work trees. The fixture's
 * `tree.type` runs git commands directly, to arrange states and to get answers that the class must
 * agree with. The cases go from HEAD and fixed revisions, through branches and the content of
 * commits, to pins and the environment in which git is started.
 */
import { rename, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { WorkTree } from './git/fixture.ts';
import { Git } from './git.ts';

/**
 * Has the form of a SHA-1 hash but names no object, so it stands for what is absent.
 */
const zeros = '0'.repeat(40);

describe('the commit of HEAD', () => {
  test.each([
    ['of a branch', async () => {}],
    ['of a branch in a packed list', (tree: WorkTree) => tree.type('pack-refs', '--all')],
    ['of no branch', (tree: WorkTree) => tree.type('checkout', '-q', '--detach')],
    [
      'of a linked work tree',
      async (tree: WorkTree) => {
        // Leaves a `.git` file that points to the real folder, which is how a linked work tree
        // finds its repository.
        await rename(join(tree.directory, '.git'), join(tree.directory, 'elsewhere'));
        await tree.write('.git', 'gitdir: elsewhere\n');
      },
    ],
  ])('%s', async (_, arrange) => {
    const { tree, git } = await WorkTree.init();
    // Before the first commit the branch exists in name only, which is null and not an error.
    expect([await git.tip(), await git.revision()]).toEqual([null, null]);
    await tree.type('commit', '-q', '--allow-empty', '-m', 'first');
    const hash = (await tree.type('rev-parse', 'HEAD')).trim();
    // The hash is taken first, because the arrangement changes only how HEAD is stored, not the
    // commit it leads to.
    await arrange(tree);
    expect([await git.tip(), await git.revision()]).toEqual([hash, `git:sha1:${hash}`]);
  });
});

test('a fixed revision must be a whole commit that is here', async () => {
  const { tree, git } = await WorkTree.init();
  await tree.write('a', 'a');
  const revision = await git.commit(['a'], { message: 'a', expectedHead: null });
  const other = new Git(tree.directory, tree); // remembers nothing
  expect(await other.commitHash(revision)).toBe(await git.tip());
  // A full hash of an object that is here, yet a tree and no commit.
  const tree1 = (await tree.type('rev-parse', 'HEAD^{tree}')).trim();
  // A malformed target or one of the wrong type gives `E_GIT_TARGET`; a well-formed one that is
  // not here gives `U_HISTORY`.
  for (const [target, code] of [
    ['HEAD', 'E_GIT_TARGET'],
    [revision.slice(0, -1), 'E_GIT_TARGET'],
    [`git:sha1:${tree1}`, 'E_GIT_TARGET'],
    [`git:sha1:${zeros}`, 'U_HISTORY'],
    [`git:sha256:${'0'.repeat(64)}`, 'U_HISTORY'],
  ] as const) {
    await expect(other.commitHash(target), target).rejects.toMatchObject({ code });
  }
});

test('whether a commit lies on a branch follows the branch', async () => {
  const { tree, git } = await WorkTree.init('--initial-branch=main');
  const commit = async (message: string) => {
    await tree.type('commit', '-q', '--allow-empty', '-m', message);
    return (await git.tip()) as string;
  };
  // The elements are awaited from left to right, so `one` is the parent of `two`. `side` then
  // starts from `one`, which makes `one` the only commit that both branches share.
  const [one, two] = [await commit('one'), await commit('two')];
  await tree.type('checkout', '-q', '-b', 'side', one);
  const side = await commit('side');
  // The unknown hash must give false, not a failure.
  const answers = async (tip: string) =>
    Promise.all([one, two, side, zeros].map((hash) => git.onBranch(hash, tip)));
  expect(await answers(two)).toEqual([true, true, false, false]);
  expect(await answers(side)).toEqual([true, false, true, false]);
  expect(await answers(one)).toEqual([true, false, false, false]);
  // One commit on either side since `one`.
  expect(await git.divergence(two, side)).toEqual([1, 1]);
});

describe('what a commit holds', () => {
  test('is listed and read by path, whatever the name', async () => {
    const { tree, git } = await WorkTree.init();
    // Tab, line feed and quotes would break a listing that is split by lines or quoted. Taken as a
    // glob, `[1]` would match the other file, `1`. `yarex-not` shares the prefix but lies outside
    // the folder.
    const names = ['a\tb\n"c"', 'yarex/研究 [1]', 'yarex/研究 1', 'yarex-not'];
    for (const name of names) await tree.write(name, name);
    const revision = await git.commit(names, { message: 'a', expectedHead: null });
    const entries = await git.entries(revision);
    expect(entries.map(({ mode, type, path }) => [mode, type, path])).toEqual([
      ['100644', 'blob', 'yarex/研究 1'],
      ['100644', 'blob', 'yarex/研究 [1]'],
    ]);
    for (const name of names) expect((await git.blob(revision, name)).toString()).toBe(name);
    // A folder is in the commit but has no bytes of its own, so it fails like a missing file.
    await expect(git.blob(revision, 'yarex')).rejects.toMatchObject({ code: 'U_HISTORY' });
    await expect(git.blob(revision, names[1] as string, { maxBuffer: 5 })).rejects.toMatchObject({
      code: 'L_RESOURCE_LIMIT',
    });
  });

  test('is no file where it is a link', async () => {
    const { tree, git } = await WorkTree.init();
    // Git stores a link as a blob holding its target, so without a check of the mode that path
    // would pass for the content of a file.
    await symlink('/etc/passwd', join(tree.directory, 'link'));
    const revision = await git.commit(['link'], { message: 'a', expectedHead: null });
    await expect(git.blob(revision, 'link')).rejects.toMatchObject({ code: 'E_PATH' });
  });

  test('comes in one piece for many objects', async () => {
    const { tree, git } = await WorkTree.init();
    // The last text looks like an object's header with its body, so it comes back whole only if
    // lengths are counted and not guessed from the text. The empty one and the lone line feed try
    // the edges of that counting.
    const texts = ['', '\n', 'x'.repeat(100_000), `${zeros} blob 3\nabc\n`];
    for (const [index, text] of texts.entries()) await tree.write(`yarex/${index}`, text);
    const revision = await git.commit(['yarex'], { message: 'a', expectedHead: null });
    const oids = (await git.entries(revision)).map(({ oid }) => oid);
    // Asking twice for the same object must not shift or lose the others.
    const blobs = await git.blobs([...oids, ...oids]);
    expect(oids.map((oid) => blobs.get(oid)?.toString())).toEqual(texts);
    expect(await git.blobs([])).toEqual(new Map());
    await expect(git.blobs([zeros])).rejects.toMatchObject({ code: 'U_HISTORY' });
    // With type and size given beforehand, as `findInGit` does, an absent object must still be
    // reported.
    const sizes = new Map([[zeros, { type: 'blob', size: 1 }]]);
    await expect(git.blobs([zeros], sizes)).rejects.toMatchObject({ code: 'U_HISTORY' });
  });
});

test('a pin is made once, and never moved', async () => {
  const { tree, git } = await WorkTree.init();
  const first = await git.commit([], { message: 'first', expectedHead: null });
  await tree.write('a', 'a');
  const second = await git.commit(['a'], { message: 'second', expectedHead: await git.tip() });
  expect(await git.pinPresent(first)).toBe(false);
  const pin = await git.pin(first);
  // Pinning again gives the same name, whether the tags are looked up or handed in as a list.
  expect(await git.pin(first)).toBe(pin);
  expect(await git.pin(first, await git.pins())).toBe(pin);
  expect(await git.pinPresent(first)).toBe(true);
  const moved = second.slice('git:sha1:'.length);
  // Moves the tag behind the back of the class. From here on every way to ask about `first` must
  // refuse, neither accepting the tag nor setting it back.
  await tree.type('update-ref', pin, moved);
  expect(await git.pins()).toEqual(new Map([[pin, moved]]));
  const refused = { code: 'E_PIN_TARGET' };
  await expect(git.pin(first)).rejects.toMatchObject(refused);
  await expect(git.pin(first, await git.pins())).rejects.toMatchObject(refused);
  await expect(git.pinPresent(first)).rejects.toMatchObject(refused);
});

test('neither hooks nor variables of an outer git have a say', async () => {
  const { tree } = await WorkTree.init();
  // A hook that fails here would abort every change of a ref, so the commit below succeeds only if
  // hooks are left out.
  await tree.write('.git/hooks/reference-transaction', '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  // Either variable, if passed on, would send git to a repository or an index that does not exist.
  const environment = { ...tree.environment, GIT_DIR: '/nowhere', GIT_INDEX_FILE: '/nowhere' };
  const git = new Git(tree.directory, { environment });
  const revision = await git.commit([], { message: 'a', expectedHead: null });
  expect(await git.revision()).toBe(revision);
});

// A failure to start git must not look like a missing commit or an empty result, so both calls
// reject with `E_GIT`.
test('git that is not there is no answer', async () => {
  const { tree } = await WorkTree.init();
  const git = new Git(tree.directory, { environment: { ...tree.environment, PATH: '/nowhere' } });
  const missing = { code: 'E_GIT', message: expect.stringContaining('ENOENT') };
  await expect(git.commitHash(`git:sha1:${zeros}`)).rejects.toMatchObject(missing);
  await expect(git.find(['rev-parse', 'HEAD'])).rejects.toMatchObject(missing);
});
