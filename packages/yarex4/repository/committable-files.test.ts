/*
 * Cites a file from a new material record and checks whether the file joins the commit of that
 * record, stays behind or stops it. The cited identity is computed from data given in the test,
 * not from the disk, so the two can be made to differ. Unless a test says otherwise, no staged
 * file may be taken along.
 */
import { expect, test } from 'vitest';
import { identityOfBytes } from '#yarex4/file-identity';
import type { YarexRepository } from '#yarex4/repository';
import type { FileTarget } from '#yarex4/types';
import { Project } from './fixture.ts';

function targetOf(path: string, data: string | Uint8Array): FileTarget {
  return { ...identityOfBytes(Buffer.from(data)), path };
}

function cite(research: YarexRepository, target: FileTarget) {
  const refs = [{ key: 'file', rel: 'content', target }];
  return research.create('material', { title: '材料', content: 'file' }, { refs });
}

// The long text is one byte over 256 KiB, and the binary data is kept out by its zero byte. The
// PDF holds the same three bytes, but its LFS filter is accepted before size and content are
// looked at.
test.each<[string, string, string | Uint8Array, boolean]>([
  ['a short text', 'notes/实验 [1].txt', 'short', true],
  ['a long text', 'long.txt', 'x'.repeat(256 * 1024 + 1), false],
  ['binary data', 'data.bin', Uint8Array.of(1, 0, 2), false],
  ['what Git LFS keeps', 'papers/a.pdf', Uint8Array.of(1, 0, 2), true],
])(
  '%s goes into the commit of its record only where git should keep it',
  async (_, path, data, isCommitted) => {
    const project = await Project.create();
    const research = await project.init({ lfs: true });
    await project.write(path, data);
    const { revision, issues } = await cite(research, targetOf(path, data));
    expect(issues).toEqual([]);
    const names = await project.type('show', '--format=', '--name-only', '-z');
    expect(names.split('\0').includes(path)).toBe(isCommitted);
    // applyChanges pins a new commit only if files went along with it, so the pin follows the same
    // flag.
    expect(await research.git.pinPresent(revision as string)).toBe(isCommitted);
  },
);

test('a file that is not on this computer is told, not refused', async () => {
  const project = await Project.create();
  const research = await project.init();
  // Nothing is written to disk here. The missing file yields an issue and no candidate, and the
  // record is committed alone.
  const target = targetOf('far.txt', 'elsewhere');
  expect((await cite(research, target)).issues).toEqual([
    {
      code: 'U_CONTENT_ABSENT',
      severity: 'info',
      message: '本次记录中的原件尚未取得。',
      digest: target.digest,
    },
  ]);
});

// Each change is made after a.txt was written and before it is cited. An edited file that reached
// isCommittable would merely stay behind, so the mismatch expected here has to come from locating
// the content.
test.each<[string, (project: Project) => Promise<unknown>, string]>([
  ['that the user has staged', (project) => project.type('add', 'a.txt'), 'W_DIRTY_WORKTREE'],
  [
    'that differs from what is cited',
    (project) => project.write('a.txt', 'other'),
    'E_CONTENT_MISMATCH',
  ],
  [
    'that a foreign program would filter',
    (project) => project.write('.git/info/attributes', '*.txt filter=secret'),
    'E_FIELD',
  ],
])('a file %s is refused', async (_, change, code) => {
  const project = await Project.create();
  const research = await project.init();
  await project.write('a.txt', 'short');
  await change(project);
  // Taken after the change, so it covers only what the refused citation itself might leave.
  const before = await project.files();
  await expect(cite(research, targetOf('a.txt', 'short'))).rejects.toMatchObject({ code });
  expect(await project.files()).toEqual(before);
});

test('what the user keeps out of git is cited, and stays out', async () => {
  const project = await Project.create();
  const research = await project.init();
  // The pattern also covers the .gitignore itself, so nothing in the folder should be tracked at
  // the end.
  await project.write('data/.gitignore', '*');
  await project.write('data/a.txt', 'short');
  const { issues } = await cite(research, targetOf('data/a.txt', 'short'));
  expect(issues).toEqual([]);
  expect(await project.type('ls-files', 'data')).toBe('');
});
