/*
 * Tests `CanvasLayout` on a research opened by the fixture. The first test follows positions,
 * releases and the project name into the canvas and manifest, with `count` as the measure of
 * accepted changes; the second follows the view, which has its own file and stays out of the
 * commits.
 */
import { expect, test } from 'vitest';
import { openResearch } from '#research/records/references/fixture';
import { CanvasLayout } from './layout.ts';

test('the first position makes a canvas of all that there is; later ones move it', async () => {
  const { research, saveCard } = await openResearch();
  const layout = new CanvasLayout(research);
  // Sorted, because the canvas is expected to list its objects in this order.
  const ids = [(await saveCard('A')).id, (await saveCard('B')).id].sort();
  const [a = '', b = ''] = ids;
  await layout.place(b, { x: 1, y: 2 });
  const canvas = research.canvas;
  expect(canvas).toMatchObject({ title: '研究主线', objects: [{ id: a }, { id: b, x: 1, y: 2 }] });
  expect(research.context.manifest.defaultCanvas).toBe(canvas?.id);

  const { head } = research;
  await layout.layout({
    positions: [{ id: b, x: 1, y: 2 }],
    project: research.context.manifest.name,
  });
  // Nothing differs from what is stored, so the head stays, yet the count goes from 1 to 2.
  expect([research.head, layout.count]).toEqual([head, 2]);
  await layout.layout({ positions: [{ id: a, x: 3, y: 4 }], release: [b], project: ' New ' });
  // The released card stays on the canvas but loses its coordinates.
  expect(research.canvas).toEqual({ ...canvas, objects: [{ id: a, x: 3, y: 4 }, { id: b }] });
  expect(research.context.manifest.name).toBe('New');

  for (const position of [
    { id: a, x: Number.NaN, y: 0 },
    { id: 'nobody', x: 0, y: 0 },
  ]) {
    await expect(layout.layout({ positions: [position] })).rejects.toThrow('画布节点或坐标无效。');
  }
  // The two refused calls did not count.
  expect(layout.count).toBe(3);
});

test('the view is kept on this computer, and waits for no commit', async () => {
  const { research } = await openResearch();
  const layout = new CanvasLayout(research);
  const commit = Promise.withResolvers<void>();
  // Keeps a mutation open until `commit` is resolved. If saving the view waited for it, the next
  // line would never finish.
  const committing = research.mutate(() => commit.promise);
  await layout.layout({ view: { x: 1, y: 2, z: 0.5 } });
  commit.resolve();
  await committing;
  // A zoom of zero, a missing zoom and null are all ignored, so the view from before survives.
  for (const view of [{ x: 1, y: 2, z: 0 }, { x: 1, y: 2 }, null]) await layout.saveView(view);
  const reopened = new CanvasLayout(research);
  expect([reopened.view, reopened.viewSaved]).toEqual([{ x: 90, y: 70, z: 1 }, false]);
  await reopened.open();
  expect([reopened.view, reopened.viewSaved]).toEqual([{ x: 1, y: 2, z: 0.5 }, true]);
  expect(layout.count).toBe(0);
});
