/*
 * Makes a chain of citations and has a newly opened repository check it without listing the
 * entries of any commit.
 */
import { expect, test, vi } from 'vitest';
import type { Reference } from '#yarex4/types';
import { card, Project } from './fixture.ts';

test('versions that cite each other are read together, not one by one', async () => {
  const project = await Project.create();
  const research = await project.init();
  const refs: Reference[] = [];
  // Each card cites the one before, so 四 leads to 一 only through 三 and 二.
  for (const title of ['一', '二', '三', '四']) {
    const { record } = await research.create('card', card(title), { refs: [...refs] });
    refs[0] = { key: 'before', rel: 'basis', target: await research.fixed(record.id) };
  }

  const again = await project.open();
  await again.context();
  // Spied on only now, so that reading the context does not count.
  const listings = vi.spyOn(again.git, 'entries');
  const report = await again.check({ deep: false });
  expect(report.dimensions).toMatchObject({ structure: 'pass', history: 'pass' });
  expect(listings).not.toHaveBeenCalled();
});
