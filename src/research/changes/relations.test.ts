/*
 * Follows one relation between two cards through its changes of kind, and checks that the id of a
 * card is refused.
 */
import { expect, test } from 'vitest';
import { ResearchProject } from '#research/fixture';

test('a relation gets another meaning or kind, and keeps what is not given', async () => {
  const project = await ResearchProject.create();
  const research = await project.openResearch();
  const { id: from } = await research.addCard({ content: '甲' });
  const { id: to } = await research.addCard({ content: '乙' });
  const { id } = await research.relate({ from, to, meaning: '相关' });
  const edge = await research.updateRelation(id, { type: 'supports' });
  // The label was not given and stays; the version is 2 because the update saves the same relation
  // again.
  expect(edge).toMatchObject({ id, from, to, label: '相关', type: 'supports', version: 2 });
  expect(await research.updateRelation(id, { type: '' })).toMatchObject({ type: 'related' });
  await expect(research.updateRelation(from, { label: '相关' })).rejects.toThrow('关系不存在。');
});
