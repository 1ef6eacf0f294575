/*
 * Sets up research in folders of different states and checks both what `init` commits and what it
 * leaves alone. The successful cases compare the log, the status and the exact bytes of files; the
 * refused ones compare all files before and after, so that a failure halfway would show. The last
 * tests turn to `open` and the projects that it does not accept.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { Project } from './fixture.ts';

describe('a new research', () => {
  test('in an empty folder is one commit of all it needs', async () => {
    const project = await Project.create();
    const research = await project.init();
    expect((await research.context()).manifest).toEqual({
      format: 'yarex.repository/4.1',
      id: expect.any(String),
      name: '研究 [1]',
    });
    expect(await project.type('show', '--format=%an: %s', '--name-only')).toBe(
      `Sylvent: 建立 YAREX 4.1 研究

.gitattributes
.gitignore
AGENTS.md
yarex/README.md
yarex/manifest.json
`,
    );
    expect(await project.type('status', '--porcelain')).toBe('');
    await expect(project.init()).rejects.toMatchObject({ code: 'E_PATH' });
  });

  test('beside the work of a user adds to it and leaves alone what is staged', async () => {
    const project = await Project.create();
    await project.type('init', '-q', '--object-format=sha256');
    // The byte E9 followed by a space is not valid UTF-8, so decoding the file and encoding it
    // again would change it. That is why the first 12 bytes are compared as bytes below, and only
    // the rest as text.
    const latin1 = Buffer.from('*.caf\xe9 -text', 'latin1'); // not UTF-8, and no end of line
    await project.write('.gitattributes', latin1);
    await project.type('add', '.');
    await project.type('commit', '-qm', 'mine');
    await project.write('draft.txt', 'draft');
    await project.type('add', 'draft.txt');

    const research = await project.init({ lfs: true });

    const attributes = await readFile(join(project.directory, '.gitattributes'));
    expect(attributes.subarray(0, latin1.length)).toEqual(latin1);
    // The first newline ends the user's unfinished line, without which the added text would run
    // into that rule; the second leaves an empty line. `-filter` and `merge` read as `unset` and
    // `set`, the values that `assertMetadataAttributes` accepts.
    expect(attributes.subarray(latin1.length).toString()).toBe(`

# YAREX 4.1
yarex/manifest.json text eol=lf -filter diff merge
yarex/records/*.json text eol=lf -filter diff merge
yarex/canvases/*.json text eol=lf -filter diff merge
yarex/README.md text eol=lf -filter diff merge
yarex/conversations/**/*.json text eol=lf -filter diff merge
papers/** filter=lfs diff=lfs merge=lfs -text
materials/** filter=lfs diff=lfs merge=lfs -text
uploads/** filter=lfs diff=lfs merge=lfs -text
experiments/** filter=lfs diff=lfs merge=lfs -text
charts/** filter=lfs diff=lfs merge=lfs -text
`);
    // Still staged and not part of the new commit, though `init` has committed in the meantime.
    expect(await project.type('status', '--porcelain')).toBe('A  draft.txt\n');
    expect(await research.git.revision()).toMatch(/^git:sha256:/);
  });

  test.each<[string, (project: Project) => Promise<unknown>, object]>([
    [
      'where .gitignore is not committed',
      (project) => project.write('.gitignore', '*.log'),
      { code: 'W_DIRTY_WORKTREE' },
    ],
    [
      'where private files were once committed',
      async (project) => {
        // The key is gone from the index and the folder by the end, so only the history can give
        // it away.
        await project.type('init', '-q');
        await project.write('.sylvent/key', 'secret');
        await project.type('add', '.');
        await project.type('commit', '-qm', 'oops');
        await project.type('rm', '-rq', '.sylvent');
        await project.type('commit', '-qm', 'removed');
      },
      { code: 'E_PRIVATE_TRACKED' },
    ],
    [
      'where a rule of the user would filter records',
      async (project) => {
        await project.type('init', '-q');
        // Git ranks this file above any `.gitattributes`, so a `-filter` rule written there could
        // not undo it.
        await project.write('.git/info/attributes', '*.json filter=secret');
      },
      { code: 'E_FIELD', message: expect.stringContaining('filter=secret') },
    ],
    [
      'where git cannot read its own data',
      (project) => project.write('.git', 'broken'),
      { code: 'E_GIT' },
    ],
  ])('is refused %s, and nothing changes', async (_, prepare, failure) => {
    const project = await Project.create();
    await prepare(project);
    // `files()` skips names under `.git/`, so the insides of a repository are not compared, but
    // the broken `.git` is a plain file and is.
    const before = await project.files();
    await expect(project.init()).rejects.toMatchObject(failure);
    expect(await project.files()).toEqual(before);
  });

  // Anything left behind by the refused attempt could stand in the way of the second.
  test('can be made once nothing is in its way any more', async () => {
    const project = await Project.create();
    await project.type('init', '-q');
    await project.write('.git/info/attributes', '*.json filter=secret');
    await expect(project.init()).rejects.toThrow('filter=secret');
    await project.remove('.git/info/attributes');
    await project.init();
  });
});

test.each([
  ['a folder without git', async () => {}, 'E_GIT'],
  ['a project of a later version', later, 'U_FORMAT'],
])('%s is not opened', async (_, prepare, code) => {
  const project = await Project.create();
  await prepare(project);
  await expect(project.open()).rejects.toMatchObject({ code });
});

/**
 * The manifest is only written, not committed, and holds nothing but its format.
 */
async function later(project: Project): Promise<void> {
  await project.type('init', '-q');
  await project.write('yarex/manifest.json', '{"format":"yarex.repository/5"}');
}
