/*
 * Exercises a research on top of a real git repository, from opening a folder to reading versions
 * that the current branch has lost. Most tests begin with one card and then change it either
 * through the research or by hand, with file edits and git commands. They compare what the board
 * shows with what the commits hold. Two handles recur: an `id` follows a card through its
 * versions, while a `record` stays with the one version it was taken from.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { describe, expect, test, vi } from 'vitest';
import { json, recordPath } from '#yarex4/format';
import { ResearchProject } from './fixture.ts';

/** A project with one card. */
async function start() {
  // The returned `record` belongs to version 1 of the card and keeps pointing there when a test
  // changes the card.
  const project = await ResearchProject.create();
  const research = await project.openResearch();
  const { id, record } = await research.addCard({ title: '一', content: '甲' });
  return { project, research, id, record };
}

describe('opening a folder', () => {
  test('makes a research of it, which is there the next time', async () => {
    const { project, research } = await start();
    expect(research.human()).toEqual({ kind: 'human', name: 'user' });
    await research.layout({ view: { x: 1, y: 2, z: 3 } });

    const board = await research.board();
    expect(board).toMatchObject({
      protocol: 4,
      project: basename(project.directory),
      nodes: [{ title: '一' }],
      view: { x: 1, y: 2, z: 3 },
      viewSaved: true,
    });
    // A second research on the same folder has only the files and commits to go by. Equal boards
    // show that the view was stored, and that the name given here does not replace the project's.
    const again = await project.openResearch({ name: 'another' });
    expect(await again.board()).toEqual(board);
  });

  test('of format 4 leaves it as it is', async () => {
    const project = await ResearchProject.create();
    await project.init({ formatVersion: '4' });
    await expect(project.openResearch()).rejects.toMatchObject({ code: 'U_FORMAT' });
  });
});

describe('what the user does with the files', () => {
  test('is seen at once, and is a version once it is committed', async () => {
    const { project, research, id, record } = await start();
    // Taken before the edit, to show below that the revision moves without a commit.
    const { revision } = research;
    await project.replace(recordPath(id), ['一', '二']);
    const [edited] = (await research.board()).nodes;
    // The title comes from the file, but record, version and history still describe the last
    // commit.
    expect(edited).toMatchObject({ title: '二', record, version: 1, history: [] });
    expect(research.revision).not.toBe(revision);
    // A target has to name a committed version, which the edited file does not have yet.
    await expect(research.nativeTarget(id)).rejects.toMatchObject({ code: 'W_DIRTY_WORKTREE' });

    // The commit turns the edit into version 2 and moves the old title into the history.
    await project.type('commit', '-qam', 'by hand');
    const [committed] = (await research.board()).nodes;
    expect(committed).toMatchObject({ title: '二', version: 2, history: [{ title: '一' }] });
  });

  test('can remove a record, of which the history remains', async () => {
    const { project, research, id, record } = await start();
    await project.remove(recordPath(id));
    await project.type('commit', '-qam', 'removed');
    const { nodes, deletedCards } = await research.board();
    // The time of a removal is that of the commit that made it, here the current head.
    const time = await research.commitTime(research.head as string);
    expect(nodes).toEqual([]);
    expect(deletedCards).toMatchObject([{ id, title: '一', deletedAt: time }]);
    const removal = { type: 'removal', time, revision: research.head };
    expect(await research.record(id)).toMatchObject(removal);
    // The same card is read in two ways: its `record` still leads to the old content, while its
    // `id` leads to nothing after the removal.
    expect(await research.native(record)).toMatchObject({ body: { title: '一' } });
    await expect(research.native(id)).rejects.toThrow(`对象不存在：${id}`);
    await expect(research.nativeTarget(id)).rejects.toThrow('对象已移除或不存在');
    // Even a removed card can be a target, as long as one of its versions is named.
    expect(await research.nativeTarget(record)).toMatchObject({ id, revision: expect.any(String) });
  });

  test('is refused while it is damaged, or new and not committed', async () => {
    const { project, research } = await start();
    const id = randomUUID();
    // The body has an empty title and no content. It is written by hand because the file has to
    // get past the research's own ways of adding a card.
    const record = { format: 'yarex.record/4.1', id, type: 'card', refs: [], body: { title: '' } };
    await project.write(recordPath(id), json(record));
    await project.type('add', '-A');
    await project.type('commit', '-qm', 'a card without a title');
    // Committing the damage does not make it acceptable, and a single bad record holds back the
    // whole board. The issue names the record at fault.
    await expect(research.board()).rejects.toMatchObject({
      message: '研究元数据存在错误，原文件已保留，请先检查。',
      issues: [{ code: 'E_FIELD', record: id }],
    });
    const mended = { ...record, body: { title: '二', content: '' } };
    await project.write(recordPath(id), json(mended));
    // The file is valid now, but no commit holds a valid version of it, so it counts as new. An
    // edit to a card with a good commit is shown instead, as in the first test of this group.
    await expect(research.board()).rejects.toThrow('存在尚未提交的新研究对象');
    await project.type('commit', '-qam', 'mended');
    expect((await research.board()).nodes).toHaveLength(2);
  });
});

test('a record that was made wrong by hand is named until it is mended', async () => {
  const { project, research, id } = await start();
  // The link asks for a reference called `none`, while the card has no references.
  await project.replace(recordPath(id), ['甲', '[丙](yarex:ref/none)']);
  await project.type('commit', '-qam', 'by hand');
  // The new card has nothing to do with the broken one and is refused all the same; the message
  // names the card that needs mending.
  const add = () => research.addCard({ content: '乙' });
  await expect(add()).rejects.toThrow('「一」：正文链接没有对应引用：none');
  // A change to the broken card itself has to be let through if it mends it, or there would be no
  // way out within the research.
  await research.updateCard(id, { patch: { content: '甲' } });
  // No title was given, so it is taken from the content.
  expect(await add()).toMatchObject({ title: '乙' });
});

describe('changes', () => {
  test('come one after the other; one that fails holds up nobody', async () => {
    const { research, id } = await start();
    const onChange = vi.fn();
    // Set after the first card was added, so that only the updates below are counted.
    research.onChange = onChange;
    const update = (title: string) => research.updateCard(id, { patch: { title } });
    // All three start without waiting for each other. The blank title in the middle is refused,
    // and the third update must still get its turn.
    const results = await Promise.allSettled([update('二'), update(' '), update('三')]);
    expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
    expect(onChange).toHaveBeenCalledTimes(2);
    // A refused change uses up no version: the card was added as 1, and the two good updates made
    // 2 and 3.
    expect((await research.board()).nodes).toMatchObject([{ title: '三', version: 3 }]);
  });

  test('are never seen half made', async () => {
    const { research } = await start();
    const { git } = research.core;
    // Bound before the spy takes its place; otherwise the replacement would have no way to the
    // real commit.
    const commit = git.commit.bind(git);
    const reading = Promise.withResolvers<void>();
    vi.spyOn(git, 'commit').mockImplementationOnce(async (...change) => {
      // The refresh is started but not awaited, since one that waits for the change to end would
      // hold up the very commit it waits for. Resolving with its promise lets the test await it,
      // and see its failure, later.
      reading.resolve(research.refresh()); // the files are written, and no commit has them
      // The pause gives the refresh time to read the unfinished state if nothing prevents it.
      await delay(200);
      return commit(...change);
    });
    await research.addCard({ content: '乙' });
    await reading.promise;
    expect((await research.board()).nodes).toHaveLength(2);
  });

  test('name who made them', async () => {
    const { project, research, id } = await start();
    const agent = research.agent('m');
    await research.updateCard(id, { patch: { title: '二' }, author: agent });
    research.identify({ name: '林', slug: 'lin' }, 'https://lab.invalid');
    await research.updateCard(id, { patch: { title: '三' } });
    const { attribution } = await research.native(id);
    // The list holds the first author and whoever recorded the current version. The agent, who
    // made only the version between, is not in it. The identifier joins the given base with the
    // slug.
    expect(attribution).toEqual([
      { kind: 'human', name: 'user', role: 'author' },
      { kind: 'human', name: '林', identifier: 'https://lab.invalid/lin', role: 'recorder' },
    ]);
    const log = await project.type('log', '-3', '--format=%an <%ae> %s');
    // Git lists the newest commit first. Each subject ends in the title that its version had,
    // which is why the patterns are anchored at the end.
    expect(log.trim().split('\n')).toEqual([
      '林 <lin@users.noreply.lab.invalid> 研究：修订三',
      expect.stringMatching(/ 研究：修订二$/),
      expect.stringMatching(/ 研究：新增一$/),
    ]);
  });

  test('of the layout change the revision of the board, what is said does not', async () => {
    const { research } = await start();
    const before = research.revision;
    // Written straight through the repository, so the research has to be refreshed before its
    // revision says anything.
    await research.repository.write({
      type: 'sylvent.message',
      body: { role: 'user', text: '好' },
    });
    await research.refresh();
    expect(research.revision).toBe(before);
    // The name is the one the manifest already has: saving the layout is enough to move the
    // revision.
    await research.layout({ project: research.context.manifest.name });
    expect(research.revision).not.toBe(before);
  });
});

test('the board shows what is on its canvas, and is the same until something changes', async () => {
  const { research, id } = await start();
  await research.layout({ positions: [{ id, x: 1, y: 2 }] });
  const other = await research.addCard({ content: '乙', from: [id] });
  const board = await research.board();
  // Sorted on both sides, because the order of the nodes is not at issue.
  expect(board.nodes.map((node) => node.id).sort()).toEqual([id, other.id].sort());
  expect(board.edges.map((edge) => edge.id)).toEqual(other.relations);
  // `toBe` asks for the same array, not an equal one: an unchanged board is not built anew.
  expect((await research.board()).nodes).toBe(board.nodes);

  // Only the first card stays on the canvas. The other still exists as a record, but leaves the
  // board together with the relation that touched it.
  const canvas = {
    ...research.canvas,
    objects: [{ id }],
    id: research.canvas?.id ?? '',
    title: '',
  };
  await research.mutate(() => research.commit({ canvases: [canvas] }, { message: 'canvas' }));
  expect(await research.board()).toMatchObject({ nodes: [{ id }], edges: [] });
});

test('the summary is written once and then revised', async () => {
  const { research, id, record } = await start();
  const first = await research.saveSummary({ content: `[一](qel:${id})`, title: '概述' });
  // The link was written with the `id` and is stored with the `record`, so it keeps naming the
  // version that was summarized.
  expect(first).toMatchObject({ version: 1, title: '概述', content: `[一](qel:${record})` });
  // The summary is at version 1, so a caller who expects 2 is turned away before anything is
  // written.
  const stale = { content: '二', expectedVersion: 2 };
  await expect(research.saveSummary(stale)).rejects.toThrow('研究概述已更新，请重新读取。');
  const second = await research.saveSummary({ content: '二', expectedVersion: 1 });
  expect(second).toMatchObject({ id: first.id, version: 2, content: '二' });
  // A revision replaces the summary as a whole: a title that is left out is gone, not carried
  // over.
  expect(second).not.toHaveProperty('title');
});

test('an execution is told what had changed before it began, not what changed since', async () => {
  const { research, id, record } = await start();
  const change = (title: string) => research.updateCard(id, { patch: { title } });
  // The card rests on version 1, which is the `version` in the results below; `latest` is how far
  // the other card had come at the moment asked about.
  const card = await research.addCard({ content: '乙', refs: [{ id: record }] });
  const { record: early } = await change('二');
  const { record: late } = await change('三');
  // The time lies before every change here, so whatever is reported must follow from the reference
  // and not from the clock.
  const time = new Date(0).toISOString();
  const changedAt = (execution?: string) =>
    research.changedBasisAt(card.record, { time, execution });
  expect(await changedAt(record)).toEqual([]);
  // Version 3 exists by now, but came after this point and is left out.
  expect(await changedAt(early)).toEqual([{ id, title: '二', version: 1, latest: 2 }]);
  expect(await changedAt(late)).toEqual([{ id, title: '三', version: 1, latest: 3 }]);
  // With the time alone to go by, nothing had changed yet.
  expect(await changedAt()).toEqual([]);
});

test('what a card rests on stays readable when the branch no longer leads to it', async () => {
  const { project, research, id, record } = await start();
  await research.addCard({ content: '乙', refs: [{ id: record }] });
  await research.updateCard(id, { patch: { title: '二' } });
  // An orphan branch starts without parents: its one commit holds the present files, and the
  // earlier versions are no longer among its ancestors.
  await project.type('checkout', '-q', '--orphan', 'short');
  await project.type('commit', '-qm', 'all in one');

  const { nodes } = await research.board();
  expect(nodes.find(({ title }) => title === '乙')).toMatchObject({
    version: 1,
    refs: [{ record, title: '二', state: 'updated' }],
  });
  expect(await research.native(record)).toMatchObject({ body: { title: '一' } });
  const unknown = `${id}~sha1-${'0'.repeat(40)}`;
  // A version whose commit cannot be found fails with a code of its own.
  await expect(research.native(unknown)).rejects.toMatchObject({ code: 'U_HISTORY' });
});
