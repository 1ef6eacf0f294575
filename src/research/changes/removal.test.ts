/*
 * Tests removal and restoring through the public methods of a research, with a fresh project for
 * each test. The cases cover what happens around the removed object: its relations, its children,
 * its place on the canvas and the records that cite it. The last group covers lists with unknown,
 * repeated or empty ids, and the stricter rule for a single one.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, describe, expect, test } from 'vitest';
import { ResearchProject } from '#research/fixture';
import type { YarexResearch } from '#research/yarex-research';

const types = ['card', 'material', 'relation'];

let research: YarexResearch;
beforeEach(async () => {
  const project = await ResearchProject.create();
  research = await project.openResearch();
});

const add = async (title: string, parentId?: string) =>
  (await research.addCard({ title, content: title, parentId })).id;
/**
 * Sorted, so that the comparison does not depend on the order of the nodes.
 */
const shownCards = async () => (await research.board()).nodes.map(({ title }) => title).sort();

describe('a removed card', () => {
  test('goes and comes back with its relations, and keeps what hangs below it', async () => {
    const [a, b] = [await add('甲'), await add('乙')];
    const child = await add('甲一', a);
    // The position is set only to show at the end that restoring does not bring it back.
    await research.layout({ positions: [{ id: a, x: 1, y: 2 }] });
    const relation = await research.relate({ from: a, to: b });

    expect(await research.remove(a, { types })).toMatchObject({ deletedId: a });
    expect(await research.board()).toMatchObject({ edges: [], deletedCards: [{ id: a }] });

    expect(await research.restore(a)).toMatchObject({ restoredId: a });
    const { nodes, edges } = await research.board();
    expect(edges).toMatchObject([{ id: relation.id }]);
    // The child was never removed, and its reference to the parent outlived the removal.
    expect(nodes.find(({ id }) => id === child)).toMatchObject({ parent: a });
    expect(nodes.find(({ id }) => id === a)).not.toHaveProperty('x');
  });

  test('comes back without the relations that were removed before it', async () => {
    const [a, b] = [await add('甲'), await add('乙')];
    const relation = await research.relate({ from: a, to: b });
    // Two separate removals make two commits. The card brings back only relations lost in its own
    // commit, so this one stays away.
    await research.remove(relation.id, { types });
    await research.remove(a, { types });
    await research.restore(a);
    expect((await research.board()).edges).toEqual([]);
  });

  test('comes back alone when its parent stays away', async () => {
    const parent = await add('甲');
    const child = await add('甲一', parent);
    // Parent and child go in one commit, but only the child is restored; it still names the
    // parent, which is not on the board.
    await research.removeMany([parent, child], { types });
    await research.restore(child);
    expect((await research.board()).nodes).toMatchObject([{ id: child, parent }]);
  });
});

test('a plan can still be read by what refers to it after it was removed', async () => {
  const task = {
    format: 'yarex.record/4.1',
    id: randomUUID(),
    type: 'task',
    refs: [],
    body: { title: '重跑', brief: '重跑一遍', purpose: 'test', inputs: [] },
  };
  const { record } = await research.mutate(() => research.saveRecord(task));
  const { id } = await research.addCard({ content: '见计划', refs: [{ id: task.id }] });
  await research.remove(task.id, { types: ['task'] });
  // The card was made with the bare id of the plan. After the removal it cites the version saved
  // above, the last one there was.
  expect((await research.record(id)).cites).toEqual([{ record, as: 'experiment' }]);
});

describe('of several objects', () => {
  test('those that are there are removed, and those that are gone restored', async () => {
    const [a, b, unknown] = [await add('甲'), await add('乙'), randomUUID()];
    // Four entries leave one removal: the unknown id is skipped, the repeated one counts once and
    // the empty one is ignored.
    const removed = await research.removeMany([unknown, a, a, ''], { types });
    expect(removed.deletedIds).toEqual([a]);
    // Two ids of which none can be removed give an empty result; a single one would throw.
    expect(await research.removeMany([a, unknown], { types })).toEqual({
      deletedIds: [],
      record: null,
    });
    // The second card was never removed, so there is nothing to restore for it.
    expect((await research.restoreMany([b, a])).restoredIds).toEqual([a]);
    expect(await shownCards()).toEqual(['乙', '甲']);
  });

  test('one alone has to be there, and of an allowed type', async () => {
    const id = await add('甲');
    // The card exists, but a type that is not allowed is treated like an absent object.
    await expect(research.remove(id, { types: ['relation'] })).rejects.toThrow(
      '对象不存在或已移除。',
    );
    await expect(research.restore(id)).rejects.toThrow('没有可恢复的对象。');
  });
});
