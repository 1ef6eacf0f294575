/*
 * Runs `locate` against repositories from `openContent`: a case arranges where the bytes of `text`
 * survive, then compares the whole result. The first group ends with a verified copy and no
 * issues, the second without a copy and with the issue that explains it, if there is one. The
 * remaining tests vary the search options and pass malformed identities.
 */
import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { Git } from '#yarex4/git';
import type { FileTarget, Revision } from '#yarex4/types';
import { identityOf, keptPath, openContent, pointerTo } from './fixture.ts';

type Opened = Awaited<ReturnType<typeof openContent>>;

/**
 * Read as a glob, `[1]` stands for the single character `1`, not for the name as written.
 */
const path = 'notes/a [1].txt';
const target = { ...identityOf('text'), path };
const otherContent = { code: 'E_CONTENT_MISMATCH', message: '本机候选内容与摘要不符。' };

/**
 * Reads the tip anew each time, so commits in a row each expect the head that the one before left.
 */
async function commit(git: Git): Promise<Revision> {
  return git.commit([path], { message: 'change', expectedHead: await git.tip() });
}

describe('a file is found', () => {
  test.each<[string, (opened: Opened) => Promise<unknown>, string]>([
    ['in its place', ({ tree }) => tree.write(path, 'text'), path],
    ['where the user moved it', ({ tree }) => tree.write('b/中 文', 'text'), 'b/中 文'],
    [
      'among the kept copies, once the user deleted it',
      async ({ tree, content }) => {
        // Archiving places the file and also keeps its content under the digest, so removing the
        // path leaves that second name or clone behind.
        await content.archive(Buffer.from('text'), { preferredPath: path });
        await tree.remove(path);
      },
      keptPath('text'),
    ],
    [
      'in git, once the user edited it in place',
      async ({ tree, git, content }) => {
        await content.archive(Buffer.from('text'), { preferredPath: path });
        await commit(git);
        // Appending writes into the existing inode. Where the disk made the kept copy a hard link,
        // that copy changes as well, and the committed version has to supply the bytes again.
        await appendFile(join(tree.directory, path), ' and more');
      },
      keptPath('text'),
    ],
    [
      'in an earlier version',
      async ({ tree, git }) => {
        // `tex2` has four bytes like `text`, so a lookup by size finds both and only the digest
        // tells them apart; `other` has five.
        for (const text of ['text', 'tex2', 'other']) {
          await tree.write(path, text);
          await commit(git);
        }
        await tree.remove(path);
        await commit(git);
      },
      keptPath('text'),
    ],
    [
      'on another branch',
      async ({ tree, git }) => {
        await tree.write(path, 'text');
        await commit(git);
        // An orphan branch starts without history, and the `rm` after it empties index and folder,
        // so the blob is reachable only from the first branch.
        await tree.type('checkout', '-q', '--orphan', 'other');
        await tree.type('rm', '-rfq', '.');
      },
      keptPath('text'),
    ],
    [
      'with Git LFS, through its pointer',
      async ({ tree, git }) => {
        // Attributes under `.git/info` apply without a file in the work tree. Committing then runs
        // the LFS filter, which stores the object under the first two pairs of hex digits, here
        // `98/2d`; the pointer written afterwards replaces the user's copy.
        await tree.write('.git/info/attributes', '* filter=lfs\n');
        await tree.write(path, 'text');
        await commit(git);
        await tree.write(path, pointerTo('text'));
      },
      '.git/lfs/objects/98/2d/982d9e3eb996f559e633f4d194def3761d909f5a3b647d1a851fead67c32c9d1',
    ],
  ])('%s', async (_, prepare, expected) => {
    const opened = await openContent();
    const { tree, content, read } = opened;
    await prepare(opened);
    expect(await content.locate(target)).toEqual({
      state: 'verified',
      path: join(tree.directory, expected),
      issues: [],
      recovery: 'local-copy',
    });
    // A matching path alone would not show that the file there still holds the right bytes.
    expect(await read(expected)).toBe('text');
  });
});

describe('without a copy it is told', () => {
  const unknown = `git:sha1:${'0'.repeat(40)}`;
  test.each<[string, (opened: Opened) => Promise<unknown>, object]>([
    ['that there is none', async () => {}, { state: 'absent', issues: [] }],
    [
      'that its place holds another file',
      ({ tree }) => tree.write(path, 'another'),
      { state: 'corrupt', issues: [otherContent] },
    ],
    [
      'that there is none, when only its pointer came',
      ({ tree }) => tree.write(path, pointerTo('text')),
      { state: 'absent', issues: [] },
    ],
    [
      'that its place is no place for files',
      async () => ({ path: 'yarex/a' }),
      {
        state: 'absent',
        issues: [{ code: 'E_PATH', message: '工作区文件不得位于协议或本机私有目录内：yarex/a' }],
      },
    ],
    [
      'that the cited commit holds another file',
      async ({ tree, git }) => {
        await tree.write(path, 'another');
        const revision = await commit(git);
        // With the work tree empty at this path, the mismatch can come only from the cited commit.
        // A cited place is promised to hold the file, so its failure is reported and not passed
        // over.
        await tree.remove(path);
        return { locations: [{ kind: 'git', revision, path }] };
      },
      {
        state: 'corrupt',
        issues: [{ code: 'E_LOCATION_MISMATCH', message: `Git 文件位置内容不符：${path}` }],
        recovery: 'source-only',
      },
    ],
    [
      'that the cited commit is not here',
      async () => ({
        locations: [
          { kind: 'git', revision: unknown, path },
          { kind: 'git', revision: unknown, path, url: 'https://example.org/a.git' },
        ],
      }),
      {
        state: 'absent',
        issues: [{ code: 'U_HISTORY', message: `尚未取得提交：${unknown}` }],
        recovery: 'source-only',
      },
    ],
  ])('%s', async (_, prepare, expected) => {
    const opened = await openContent();
    const more = await prepare(opened);
    // The defaults stand before `expected`, so a case states only what differs; `recovery` becomes
    // `source-only` as soon as the target cites locations.
    expect(await opened.content.locate({ ...target, ...(more as Partial<FileTarget>) })).toEqual({
      path: null,
      recovery: 'no-known-copy',
      ...expected,
    });
  });
});

test('the caller chooses where to look, and how far', async () => {
  const { tree, git, content } = await openContent();
  await content.archive(Buffer.from('text'), { preferredPath: path });
  const revision = await commit(git);
  const file = join(tree.directory, path);
  const kept = join(tree.directory, keptPath('text'));
  expect((await content.locate(target)).path).toBe(file);
  expect((await content.locate(target, { preferCache: true })).path).toBe(kept);
  // Naming a revision leaves the work tree out of the search, and the cache comes before the
  // commit, hence the kept path.
  expect((await content.locate(target, { revision })).path).toBe(kept);

  await tree.write(path, 'tex2');
  const locations = [{ kind: 'git' as const, revision: await commit(git), path }];
  const cited = { ...target, locations };
  expect((await content.locate(cited)).issues).toMatchObject([{ code: 'E_LOCATION_MISMATCH' }]);
  // Cited commits are checked even after a copy was found, which gives the issue above; with
  // `allLocations` off they are skipped from then on.
  expect((await content.locate(cited, { allLocations: false })).issues).toEqual([]);
});

test('what is no file identity is refused', async () => {
  const { content } = await openContent();
  // Each value trips a different check: the digest pattern, the lower bound (-1 is a safe integer)
  // and the integer test.
  for (const wrong of [{ digest: target.digest.toUpperCase() }, { size: -1 }, { size: 0.5 }]) {
    await expect(content.locate({ ...target, ...wrong })).rejects.toMatchObject({
      code: 'E_FIELD',
      message: '文件身份无效。',
    });
  }
});
