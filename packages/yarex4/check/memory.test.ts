/*
 * Tests that a check which reuses earlier findings still reports what a check without memory
 * would. The first test alters one research step by step and compares both kinds of report after
 * each step. The second counts how often cited versions are read, and the third removes a pin with
 * `update-ref` and follows the report until an update brings the pin back.
 */
import { expect, test, vi } from 'vitest';
import { checkRepository } from '#yarex4/check';
import { pinName } from '#yarex4/format';
import type { YarexRepository } from '#yarex4/repository';
import { card, Project } from '#yarex4/repository/fixture';
import type { CheckReport } from '#yarex4/types';
import {
  currentOf,
  fileOf,
  idOf,
  type MemoryResearch,
  revisionOf,
  wholeResearch,
} from './fixture.ts';

test('what a check remembers changes none of its reports', async () => {
  const research = wholeResearch();
  // Taken before any change runs: one step deletes this commit and the next puts the same map
  // back.
  const run = research.commits.get(revisionOf(3)) ?? new Map();
  // The changes pile up on one research in the order written here, so each report is about the
  // state that all earlier steps left behind. Some entries rely on the one before, such as the
  // title that is restored.
  const changes: { [what: string]: () => void } = {
    nothing: () => {},
    'a question': () => research.change(7, { title: '新问题' }),
    'a claim that was adopted': () => research.change(2, { title: '新主张' }),
    'that claim, back as it was': () => research.change(2, { title: '主张' }),
    'the size of a file': () =>
      research.change(1, {}, { table: ['content', fileOf(1, { size: 1 })] }),
    'an observation that was assessed': () => research.change(5, { summary: '慢' }),
    'a pin that is gone': () => research.pins.delete(pinName(revisionOf(3))),
    'its commit that is gone': () => research.commits.delete(revisionOf(3)),
    'a commit that is back': () => research.commits.set(revisionOf(3), run),
    'an end of a relation': () => research.records.delete(idOf(7)),
    'a relation that now joins relations': () =>
      research.change(8, {}, { to: ['to', currentOf(8)] }),
  };
  for (const [what, change] of Object.entries(changes)) {
    change();
    expect(await research.check(), what).toEqual(await checkAnew(research));
  }
});

/** As somebody who never saw this research. */
function checkAnew(research: MemoryResearch): Promise<CheckReport> {
  const { directory, git, content } = research;
  // Memories are keyed by the repository object, so this new object has none although it shares
  // directory, git and content. The two methods are bound because they would otherwise run with
  // the stranger as `this`.
  const stranger = {
    directory,
    git,
    content,
    forTarget: research.forTarget.bind(research),
    fixedRecord: research.fixedRecord.bind(research),
  };
  return checkRepository(stranger, research.context(), { deep: false });
}

test('a second check reads no history again', async () => {
  const research = wholeResearch();
  const read = vi.spyOn(research, 'fixedRecord');
  await research.check();
  expect(read).toHaveBeenCalledTimes(6);
  research.change(7, { title: '新问题' });
  await research.check();
  // The spy's count is never reset, so 6 again means that the second check added no read.
  expect(read).toHaveBeenCalledTimes(6);
});

test('a pin that the user deletes is missed at once, and made again by the next change', async () => {
  const project = await Project.create();
  const research = await project.init();
  const { record: cited } = await research.create('card', card('一'));
  const target = await research.fixed(cited.id);
  const refs = [{ key: 'a', rel: 'basis', target }];
  const { record, revision } = await research.create('card', card('二'), { refs });
  const findCodes = async (repository: YarexRepository) =>
    (await repository.check({ deep: false })).issues.map(({ code }) => code);
  expect(await findCodes(research)).toEqual([]);

  await project.type('update-ref', '-d', pinName(target.revision));
  expect(await findCodes(research)).toEqual(['W_PIN_MISSING']);
  expect(await findCodes(await project.open())).toEqual(['W_PIN_MISSING']);

  // Changes only the title of the citing record; the cited record is not touched, yet its pin must
  // exist again afterwards.
  await research.update(record.id, { body: { title: '三' } }, { expectedRevision: revision });
  expect(await findCodes(research)).toEqual([]);
});
