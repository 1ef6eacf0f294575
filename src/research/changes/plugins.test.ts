/*
 * Checks that the plugin list starts empty, is read back as it was set, and that setting it moves
 * the research to another revision.
 */
import { expect, test } from 'vitest';
import { ResearchProject } from '#research/fixture';

test('a project keeps the list of its plugins', async () => {
  const project = await ResearchProject.create();
  const research = await project.openResearch();
  expect(research.plugins()).toEqual([]);
  const { revision } = research;
  await research.setPlugins([{ name: 'charts', version: '1' }]);
  expect(research.plugins()).toEqual([{ name: 'charts', version: '1' }]);
  expect(research.revision).not.toBe(revision);
});
