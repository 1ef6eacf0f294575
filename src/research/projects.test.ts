/*
 * Checks the project list, the naming of new projects, the folder chooser and the opening of a
 * research against real folders on disk. Each test gets its own temporary home and an environment
 * that points the project list into it, so the list of the person running the tests stays
 * untouched. The tests for opening use ResearchProject instead, which brings its own directory and
 * environment.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { ResearchProject } from './fixture.ts';
import {
  forgetProject,
  lastProject,
  listFolders,
  listProjects,
  missingRecentProject,
  newProjectDirectory,
  openResearch,
  registerRestoredProject,
  rememberProject,
  resolveNewProjectDirectory,
} from './projects.ts';

let home: string;
let environment: NodeJS.ProcessEnv;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'projects-'));
  environment = { SYLVENT_PROJECTS: join(home, 'state/projects.json') };
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => rm(home, { recursive: true });
});

/** A folder that looks like a research of this name. */
async function addProject(folder: string, name = folder): Promise<string> {
  const directory = join(home, folder);
  await mkdir(join(directory, 'yarex'), { recursive: true });
  // The manifest is all that the list and the folder chooser look at, so nothing else of a
  // research is needed.
  await writeFile(join(directory, 'yarex/manifest.json'), JSON.stringify({ name }));
  return directory;
}

describe('the recent projects', () => {
  const names = async () => (await listProjects(environment)).map(({ name }) => name);

  test('begin with the one opened last, under the name that it has now', async () => {
    expect(await listProjects(environment)).toEqual([]);
    const [a, b, c] = [await addProject('a'), await addProject('b', '新名'), await addProject('c')];
    // Started together on purpose: each call reads, changes and rewrites the same file, so without
    // the queue they would overwrite one another. In order, the list becomes a; b, a; a, b; a, b,
    // c; and registering b again leaves it where it is.
    await Promise.all([
      rememberProject(environment, { directory: a }),
      rememberProject(environment, { directory: b, name: '旧名' }),
      rememberProject(environment, { directory: a, name: 'a' }),
      registerRestoredProject(environment, { directory: c }),
      registerRestoredProject(environment, { directory: b }),
    ]);
    // The second name comes from the manifest of b and not from the old name that was remembered
    // with it.
    expect(await names()).toEqual(['a', '新名', 'c']);
    await forgetProject(environment, a);
    expect(await names()).toEqual(['新名', 'c']);
  });

  test('say which folder is gone, and the next one is opened', async () => {
    const [gone, there] = [join(home, 'gone'), await addProject('there')];
    await rememberProject(environment, { directory: there });
    // Null, because the project on top is still there.
    expect(await missingRecentProject(environment)).toBeNull();
    await rememberProject(environment, { directory: gone });
    expect(await listProjects(environment)).toMatchObject([{ missing: true }, { name: 'there' }]);
    // No name was remembered for it, so the name of the folder stands in.
    expect(await missingRecentProject(environment)).toEqual({ name: 'gone', directory: gone });
    // Skips the missing entry on top and takes the next that holds a research.
    expect(await lastProject(environment)).toBe(there);
  });

  // The first text is not JSON at all. The second parses, but its `projects` is no list; plain
  // reading takes that as empty, while a change has to refuse it.
  test.each(['{"projects": [', '{"projects": {"of": "a later release"}}'])(
    'are never written over a damaged list: %s',
    async (text) => {
      const file = environment.SYLVENT_PROJECTS as string;
      // writeFile makes no folders, and `state` does not exist in a fresh home.
      await mkdir(dirname(file));
      await writeFile(file, text);
      await expect(rememberProject(environment, { directory: home })).rejects.toThrow(
        '项目列表无法读取：',
      );
      expect(await readFile(file, 'utf8')).toBe(text);
    },
  );
});

describe('a new project', () => {
  // 60 and 61 characters mark the two sides of the length limit; the null stands for a name that
  // is accepted.
  test.each([
    ['x'.repeat(60), null],
    ['x'.repeat(61), '项目名不超过 60 个字。'],
    [' ', '请填写项目名。'],
    ['.x', '项目名不能含 / \\ : 或以 . 开头。'],
    ['a/b', '项目名不能含 / \\ : 或以 . 开头。'],
  ])('named %j', async (name, refusal) => {
    // The added spaces show that names are trimmed: 60 characters still pass, and a blank name is
    // refused as empty.
    const made = newProjectDirectory(home, ` ${name} `);
    if (refusal) await expect(made).rejects.toThrow(refusal);
    else expect(await made).toEqual({ name, directory: join(home, name) });
  });

  test('lies in a folder that exists, unless that is made as well', async () => {
    // A relative path is refused whether or not such a folder exists.
    await expect(newProjectDirectory('docs', 'x')).rejects.toThrow('请选择新项目的位置。');
    const parent = join(home, 'new');
    await expect(resolveNewProjectDirectory(parent, '')).rejects.toThrow(`位置不存在：${parent}`);
    // The fallback name is made fit for a folder, so `../` cannot lead out of the parent.
    const options = { allowMissingParent: true, fallbackName: '../论文' };
    expect(await resolveNewProjectDirectory(parent, '', options)).toEqual({
      name: '-论文',
      directory: join(parent, '-论文'),
      autoNamed: true,
    });
  });

  test('without a name takes the first that is free', async () => {
    await mkdir(join(home, '未命名研究'));
    // A link to nowhere still occupies its name, so the search has to go on to 3.
    await symlink('nowhere', join(home, '未命名研究 2'));
    const { name } = await resolveNewProjectDirectory(home, null);
    expect(name).toBe('未命名研究 3');
  });
});

describe('choosing a folder', () => {
  test('shows folders alone, and which of them are projects', async () => {
    const project = await addProject('乙');
    const other = join(home, '甲');
    await mkdir(other);
    await symlink('yarex', join(other, 'yarex')); // a link to itself, which cannot be followed
    await mkdir(join(home, '.hidden'));
    await writeFile(join(home, 'file'), '');
    await symlink(project, join(home, 'link'));
    // The hidden folder, the file and the link must be absent, since toMatchObject compares arrays
    // by length too. 甲 comes before 乙 by pinyin (jia, yi); by code point it would be the other way
    // round. The link that cannot be followed only makes 甲 no project and does not fail the list.
    expect(await listFolders(home)).toMatchObject({
      path: home,
      parent: dirname(home),
      project: false,
      folders: [
        { name: '甲', path: other, project: false },
        { name: '乙', path: project, project: true },
      ],
    });
    // The root is its own dirname, which is reported as having no parent.
    expect((await listFolders('/')).parent).toBeNull();
  });

  test('says why there is nothing to show', async () => {
    await writeFile(join(home, 'file'), '');
    await expect(listFolders(join(home, 'x'))).rejects.toThrow(`目录不存在：${join(home, 'x')}`);
    await expect(listFolders(join(home, 'file'))).rejects.toThrow('「file」不是文件夹');
  });
});

describe('opening a project', () => {
  const restore = '.sylvent/state/restore.json';
  const format = 'sylvent.yarex-restore/1';

  // One state is not readable as JSON, the other says outright that the download is incomplete;
  // each has its own message.
  test.each([
    ['{', '本机下载状态无法读取，请保留目录并核对后再打开。'],
    [
      JSON.stringify({ format, complete: false }),
      '项目尚未下载完成，请保留目录并重新从云端打开到新文件夹。',
    ],
  ])('waits for its download: %s', async (state, message) => {
    const project = await ResearchProject.create();
    await project.write(restore, state);
    await expect(openResearch(project.directory, project)).rejects.toThrow(message);
  });

  test('makes a research where there is none', async () => {
    const project = await ResearchProject.create();
    // A finished download must not block opening, even though its state file is still there.
    await project.write(restore, JSON.stringify({ format, complete: true }));
    const { environment } = project;
    const research = await openResearch(project.directory, { name: '新研究', environment });
    // Registered before the expectation, so the repository is closed even when that fails.
    onTestFinished(() => research.repository.close());
    expect(research.context.manifest.name).toBe('新研究');
  });

  test('asks for git where there is none', async () => {
    const project = await ResearchProject.create();
    // The temporary home holds no programs, so git cannot be found through this PATH.
    const options = { environment: { ...project.environment, PATH: home } };
    await expect(openResearch(project.directory, options)).rejects.toThrow(
      '项目需要 Git。请安装 Git 后重新打开 Sylvent。',
    );
  });
});
