/*
 * Saves, empties and refills a canvas over HTTP, and compares the answers with the research
 * underneath. All tests work on one project in turn, so cards of earlier tests are still there
 * when the last one starts; its first `clear` takes them away before exact lists are compared.
 * That test also counts on no other material having been added before it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';
import type { YarexResearch } from '#research/yarex-research';

let host: TestHost;
let research: YarexResearch;
beforeAll(async () => {
  host = await startHost();
  research = host.studio.space.research;
});
afterAll(() => host.stop());

/**
 * Sends a complete change in which nothing happens, so a test names only what it alters. Because
 * the change is spread last, it can also replace `directory`.
 */
const save = (change: object) => {
  const lists = { positions: [], release: [], addEdges: [], removeEdgeIds: [] };
  return host.ask('PATCH', '/api/board', { directory: host.directory, ...lists, ...change });
};

test('looking elsewhere makes no commit, and pages keep what they have', async () => {
  await research.addCard({ content: '一' });
  const { head } = research;
  // The spy still calls the real `drop`; it only records whether anyone did.
  const drop = vi.spyOn(host.studio.snapshots, 'drop');
  const answer = await save({ view: { x: 1, y: 2, z: 3 } });
  expect([answer.body, drop.mock.calls]).toEqual([{ ok: true }, []]);
  await research.refresh();
  // The view is stored although the head is the same as before, so it was kept without a commit.
  expect([research.head, research.canvasLayout.view]).toEqual([head, { x: 1, y: 2, z: 3 }]);
});

test('a canvas is saved with its name, places and relations', async () => {
  const [a, b] = [
    await research.addCard({ content: 'a' }),
    await research.addCard({ content: 'b' }),
  ];
  const old = await research.relate({ from: b.id, to: a.id });
  // `a.id` among the relations to remove is a card. It has to be passed over, and the card is
  // still found on the board below.
  const { body } = await save({
    project: '新名',
    positions: [{ id: a.id, x: 5, y: 6 }],
    addEdges: [
      { from: a.id, to: b.id, label: '' },
      { from: a.id, to: b.id, label: '支持' },
    ],
    removeEdgeIds: [old.id, a.id],
  });
  const { project, nodes, edges } = body.board;
  expect(project).toBe('新名');
  expect(nodes.find(({ id }: { id: string }) => id === a.id)).toMatchObject({ x: 5, y: 6 });
  // The relation without a label gets the default one, and the old relation from b to a is gone.
  // Sorting keeps the order of edges out of the test.
  expect(edges.map(({ label }: { label: string }) => label).sort()).toEqual(['关联', '支持']);
});

test.each([
  ['of another project', { directory: '/other' }, 409, '当前项目已切换，请重新打开后再保存。'],
  ['with a relation to nothing', { addEdges: [{ from: 'a', to: 'b' }] }, 400, '对象不存在：a'],
  ['that is no list', { release: 'a' }, 400, 'release 需要是数组。'],
])('a change %s changes nothing', async (_, change, status, error) => {
  const { head } = research;
  // Each refused change also carries a new name, so a partial write would move the head.
  const answer = await save({ project: '改名', ...change });
  expect(answer).toMatchObject({ status, body: { error } });
  expect(research.head).toBe(head);
});

test('an emptied canvas keeps its materials, and its cards can be brought back', async () => {
  const material = await research.addMaterial({ name: 'a.txt', bytes: Buffer.from('a') });
  const cards = [
    await research.addCard({ content: 'a' }),
    await research.addCard({ content: 'b' }),
  ];
  const ids = cards.map(({ id }) => id);
  const shown = async (action: string, body: object) => {
    const answer = await host.ask('POST', `/api/board/${action}`, body);
    return answer.body.board.nodes.map(({ id }: { id: string }) => id).sort();
  };
  expect(await shown('clear', {})).toEqual([material.id]);
  // Clearing a canvas that has no cards left must succeed as well.
  expect(await shown('clear', {})).toEqual([material.id]);
  expect(await shown('restore', { ids })).toEqual([material.id, ...ids].sort());
  // Unlike `clear`, `remove` takes materials too when they are named.
  expect(await shown('remove', { ids: [material.id, ...ids] })).toEqual([]);
});
