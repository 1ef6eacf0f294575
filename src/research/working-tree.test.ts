/*
 * Checks the upkeep of a project folder against real files: the README made from the summary, the
 * removal of copies left by format 4, and the checkout of originals and results. Each test gets
 * its own project, calls `sync` with a board it invents, and then looks at the two counts, the
 * files and the ledger. The ledger lies on disk between calls, so the order of syncs, edits and
 * deletions within a test is what decides the outcome.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { sha256 } from '#system/digest';
import { fileOf, idOf, recordOf, wholeResearch } from '#yarex4/check/fixture';
import { Project } from '#yarex4/repository/fixture';
import type { InitOptions } from '#yarex4/repository/init';
import { syncProjectWorkingTree } from './working-tree.ts';

/** A real folder and git; the board says what a test wants. */
async function start(options?: InitOptions) {
  const project = await Project.create();
  const core = await project.init(options);
  const memory = wholeResearch();
  const originals = new Map<string, string>();
  // The board starts out empty and a test overrides only what it needs. The limit of 10 bytes lets
  // a short string count as too large.
  const sync = (board: object = {}, executions?: object) => {
    const research = {
      core,
      context: memory.context(),
      objects: { find: async (hash: string) => originals.get(hash) ?? null },
      board: async () => ({ project: '研究', nodes: [], ...board }),
    };
    return syncProjectWorkingTree({ research, executions, maxFileBytes: 10 } as never);
  };
  // Null stands for a file that cannot be read, which tells a missing file from an empty one.
  const text = (name: string) => readFile(join(project.directory, name), 'utf8').catch(() => null);
  return { project, memory, originals, sync, text };
}

describe('the README of a project', () => {
  const summary = (version: number) => ({
    summary: ` 第 ${version} 版，见 [卡片 [1]](qel:a/b)。\n`,
    summaryMeta: { record: `v${version}`, title: '概述', subtitle: '副题' },
  });
  // The outer space of the summary goes, and its link becomes bold text that keeps the brackets
  // inside the label.
  const written = (version: number) => `# 概述\n\n> 副题\n\n第 ${version} 版，见 **卡片 [1]**。\n`;

  test('follows the summary, and stays out of commits', async () => {
    const { project, sync, text } = await start();
    expect(await sync()).toEqual({ wroteFiles: 0, cleanedFiles: 0 });
    expect(await sync(summary(1))).toEqual({ wroteFiles: 1, cleanedFiles: 0 });
    expect(await sync(summary(1))).toEqual({ wroteFiles: 0, cleanedFiles: 0 });
    expect(await text('README.md')).toBe(written(1));
    await sync(summary(2));
    expect(await text('README.md')).toBe(written(2));
    // The README and the ledger both exist by now. Git is silent because `excludeFromGit` has
    // listed them.
    expect(await project.type('status', '--porcelain')).toBe('');
  });

  test('is never touched once the user wrote in it', async () => {
    const { project, sync, text } = await start();
    await sync(summary(1));
    // The digest no longer matches the one in the ledger, which makes the file the user's.
    await project.write('README.md', 'mine');
    await sync(summary(2));
    expect(await text('README.md')).toBe('mine');
  });

  test('is the user’s when it was there first', async () => {
    const { project, sync, text } = await start();
    // Even the very text that would be written proves nothing: without a ledger entry the file
    // stays, also when the summary moves on.
    await project.write('README.md', written(1));
    await sync(summary(1));
    await sync(summary(2));
    expect(await text('README.md')).toBe(written(1));
  });

  test('comes back after it was deleted only with a new summary', async () => {
    const { project, sync, text } = await start();
    await sync(summary(1));
    await project.remove('README.md');
    // The ledger still names record `v1`, so the absence counts as a wish until `v2` arrives.
    await sync(summary(1));
    expect(await text('README.md')).toBeNull();
    await sync(summary(2));
    expect(await text('README.md')).toBe(written(2));
  });
});

describe('the copies that format 4 left in the folder', () => {
  const output = 'experiments/速度/run-1/out/result.csv';
  const copies = [
    output,
    ...['free/a', 'cited', 'tracked', 'changed', 'last'].map((name) => `papers/${name}.pdf`),
  ];

  /** All of them, with a ledger that knows them and a second copy of each but the last. */
  async function leave(project: Project) {
    // Each file holds its own name as content, so `sha256(name)` is its true digest.
    const entryOf = (name: string) => [name, { relPath: name, sha256: sha256(name) }];
    for (const name of copies) {
      await project.write(name, name);
      // `removeCopy` deletes a file only if the content store locates another one with the same
      // digest, so this one has to stay.
      const isLast = name === 'papers/last.pdf';
      if (!isLast) await project.write(`.sylvent/state/content/${sha256(name)}`, name);
    }
    // The result is known through `runs` and not through `materials`, hence `slice(1)`. The path
    // with `..` passes the prefix test of `listCopies`, while the `null` entry is dropped as soon
    // as the ledger is read.
    const ledger = {
      materials: {
        ...Object.fromEntries(copies.slice(1).map(entryOf)),
        ...Object.fromEntries([entryOf('papers/../../.gitconfig')]),
        damaged: null,
      },
      experimentDirs: { [idOf(3)]: '速度' },
      runs: { [idOf(4)]: { runLabel: 'run-1', exported: { 'out/result.csv': sha256(output) } } },
    };
    await project.write('.sylvent/archive-v4/2026/working-tree.json', JSON.stringify(ledger));
  }

  async function list(project: Project) {
    const names = Object.keys(await project.files());
    return names.filter((name) => /^(?:papers|experiments)/.test(name));
  }

  test('go where nobody needs them', async () => {
    const { project, memory, sync, text } = await start();
    await leave(project);
    // The capital letter differs from the name on disk: paths are compared without regard to case.
    const file = fileOf(9, { path: 'papers/Cited.pdf' });
    memory.put(
      recordOf(9, 'material', { title: '', content: 'file' }, { file: ['content', file] }),
    );
    await project.type('add', 'papers/tracked.pdf');
    await project.write('papers/changed.pdf', 'mine');
    // Of the six copies, `free/a.pdf` and the result go. The others are cited, tracked, changed or
    // the last of their content.
    expect(await sync()).toEqual({ wroteFiles: 0, cleanedFiles: 2 });
    const kept = ['changed', 'cited', 'last', 'tracked'].map((name) => `papers/${name}.pdf`);
    expect(await list(project)).toEqual(kept);
    expect(await readdir(project.directory)).not.toContain('experiments');
    expect(JSON.parse((await text('.sylvent/working-tree.json')) ?? '')).toEqual({
      version: 2,
      cleanedYarex41: true,
      materials: {},
      experimentDirs: {},
      runs: {},
      readme: null,
    });
  });

  test('stay for another time when git cannot say what it tracks', async () => {
    const { project, sync, text } = await start();
    await leave(project);
    // `ls-files` fails on this index, so `keepCited` throws before anything is removed and before
    // the ledger is marked as cleaned. An unchanged ledger is not written.
    await project.write('.git/index', 'damaged');
    expect(await sync()).toEqual({ wroteFiles: 0, cleanedFiles: 0 });
    expect(await list(project)).toHaveLength(copies.length);
    expect(await text('.sylvent/working-tree.json')).toBeNull();
    await project.remove('.git/index');
    // Without an index nothing is tracked, and here nothing was cited or changed: all but
    // `last.pdf` go, 6 - 1 = 5.
    expect(await sync()).toEqual({ wroteFiles: 0, cleanedFiles: 5 });
  });
});

describe('in a project of format 4', () => {
  test('originals and results are put where people find them, once', async () => {
    const { project, sync, text, originals } = await start({ formatVersion: '4' });
    const store = async (content: string) => {
      // Originals lie beside the project folder, where they cannot be mistaken for checked out
      // copies.
      const file = join(project.directory, '../', sha256(content));
      await writeFile(file, content);
      originals.set(sha256(content), file);
      return { sha256: sha256(content), byteSize: content.length };
    };
    const material = async (id: string, content: string, more = {}) => ({
      id,
      kind: 'material',
      title: '',
      material: { filename: 'paper.pdf', ...(await store(content)), ...more },
    });
    // `b` finds `paper.pdf` taken by `a` and `paper-2.pdf` by other content, so it becomes
    // `paper-3.pdf`. `c` finds its own content in `paper-2.pdf` and needs no copy. `d` has 16
    // bytes, more than the 10 allowed.
    const nodes = [
      await material('a', 'one', { readingCopy: { name: 'paper.md', ...(await store('read')) } }),
      await material('b', 'two'),
      await material('c', 'mine'),
      await material('d', 'too large a file'),
      await material('e', 'said', { origin: 'said:x' }),
      await material('f', 'page', { pdfPage: { id: 'a', page: 1 } }),
    ];
    const files = [
      { path: '../out/a.csv', ...(await store('a')) },
      { path: 'b.csv', ...(await store('too large a result')) },
    ];
    // Trials are left out before the runs are numbered, so the second attempt becomes `run-1`.
    const attempts = [
      { id: 't', mode: 'trial', endId: 'x', files },
      { id: 'r', mode: 'run', endId: 'x', files },
    ];
    const executions = { list: () => [{ id: 'e', title: '速度?', attempts }] };
    await project.write('papers/paper-2.pdf', 'mine');
    // The four are `paper.pdf`, its reading copy, `paper-3.pdf` and `a.csv`.
    expect(await sync({ nodes }, executions)).toEqual({ wroteFiles: 4, cleanedFiles: 0 });
    const found = Object.entries(await project.files()).filter(([name]) =>
      /^(?:papers|experiments)/.test(name),
    );
    expect(Object.fromEntries(found)).toEqual({
      'experiments/速度_/run-1/out/a.csv': 'a',
      'papers/paper.md': 'read',
      'papers/paper.pdf': 'one',
      'papers/paper-2.pdf': 'mine',
      'papers/paper-3.pdf': 'two',
    });
    // The ledger remembers what was once put there, so deleted copies do not return.
    await project.remove('papers');
    expect(await sync({ nodes }, executions)).toEqual({ wroteFiles: 0, cleanedFiles: 0 });
    expect(await text('.sylvent/working-tree.json')).toContain('"b.csv": "skipped_large"');
  });
});
