/*
 * Takes the repository through the life of records, reads of uncommitted edits, competing writers,
 * citations into another project, and checks. Each test creates projects of its own, so no
 * commits, locks or known repositories pass from one to the next. Failures are matched by their
 * code, and by their message where the user has to act on it.
 */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { recordPath } from './format.ts';
import { card, Project } from './repository/fixture.ts';
import type { Revision } from './types.ts';

test('a record is created, changed, removed and restored, each with one commit', async () => {
  const project = await Project.create();
  const research = await project.init();
  const { record, revision: first } = await research.create('card', card('一'));
  const { id } = record;
  // Names only the title; the read after the restore expects a whole card, so the patch must leave
  // the other members of the body alone.
  const change = { body: { title: '二' } };
  const { revision: second } = await research.update(id, change, { expectedRevision: first });
  const { revision: third } = await research.remove([id], { expectedRevision: second });

  await expect(research.read(id)).rejects.toMatchObject({ code: 'E_REF_KEY' });
  // A removed id stays taken: git still has its history, and a new record under it would mix two
  // histories.
  await expect(research.create('card', card('三'), { id })).rejects.toMatchObject({
    code: 'E_ID_MISMATCH',
    message: '该 ID 已用于历史对象，恢复请使用 restore，不能作为新对象复用。',
  });
  // Takes the content of the second revision, hence the title 二, but adds a fourth commit rather
  // than going back, as the history below shows.
  const { revision: fourth } = await research.restore(id, second as Revision);

  expect(await research.read(id)).toEqual({
    record: { ...record, body: card('二') },
    revision: fourth,
    working: false,
  });
  expect(await research.history(id)).toEqual([fourth, third, second, first]);
  // Empty output means that the files, the user's index and the last commit agree after all four
  // changes.
  expect(await project.type('status', '--porcelain')).toBe('');
});

test('an uncommitted edit is read, but nobody can cite it', async () => {
  const project = await Project.create();
  const research = await project.init();
  const { record, revision } = await research.create('card', card('一'));
  // Changes the file without a commit, so the working tree says 二 while the commit still says 一.
  await project.replace(recordPath(record.id), ['一', '二']);

  expect(await research.read(record.id)).toMatchObject({
    record: { body: { title: '二' } },
    working: true,
  });
  await expect(research.fixed(record.id)).rejects.toMatchObject({ code: 'W_DIRTY_WORKTREE' });
  // With the revision named, the edit no longer matters: the target speaks of the commit, which
  // the edit did not touch.
  expect(await research.fixed(record.id, revision as Revision)).toEqual({
    kind: 'record',
    id: record.id,
    repository: (await research.context()).manifest.id,
    revision,
  });
  // By now a pin keeps the cited commit, so it outlives its branch.
  expect(await research.git.pinPresent(revision as Revision)).toBe(true);
});

describe('the write lock', () => {
  test('lets one program write at a time', async () => {
    const project = await Project.create();
    const research = await project.init();
    const other = await project.open();
    // Two instances are needed: each has its own queue, so the inner create does not wait its turn
    // but meets the lock that the outer one holds. It fails at once, and the outer mutate passes
    // the failure on.
    const both = research.mutate(() => other.create('card', card('一')));
    await expect(both).rejects.toMatchObject({
      code: 'E_CONCURRENT',
      message: '另一个 YAREX 操作持有写锁；异常退出后请先核实现场再移除遗留锁。',
    });
    // The failed operation must have released the lock, or this would be refused as well.
    await other.create('card', card('二'));
  });

  test('that a crash left behind stays until the user removes it', async () => {
    const project = await Project.create();
    const research = await project.init();
    const lock = join(project.directory, '.sylvent/state/yarex-write.lock');
    // A lock with the token of somebody else is not taken over; only its removal by hand lets the
    // next create through.
    await writeFile(lock, '{"pid":1,"token":"another"}');
    await expect(research.create('card', card('一'))).rejects.toMatchObject({
      code: 'E_CONCURRENT',
    });
    await rm(lock);
    await research.create('card', card('一'));
  });
});

test('changes that one program asks for at the same time queue up', async () => {
  const project = await Project.create();
  const research = await project.init();
  const titles = ['一', '二', '三', '四'];
  // All four start before any has ended. Without the queue of the instance, the later ones would
  // meet the write lock and fail with E_CONCURRENT, as in the test above.
  await Promise.all(titles.map((title) => research.create('card', card(title))));
  const { records } = await research.context();
  // Both sides are sorted, since only the presence of all four counts and not the order of the
  // map.
  expect(Array.from(records.values(), ({ body }) => body.title).sort()).toEqual(titles.sort());
});

test('what another project holds is found in its folder', async () => {
  const [near, far] = [await Project.create(), await Project.create()];
  const research = await near.init();
  const elsewhere = await far.init();
  const { record } = await elsewhere.create('card', card('远'));
  const target = await elsewhere.fixed(record.id);

  await expect(research.forTarget(target)).rejects.toMatchObject({ code: 'U_HISTORY' });
  // Here the map holds a folder; the lookup that follows opens it and puts the instance in its
  // place.
  research.repositories.set(target.repository, far.directory);
  const found = await research.forTarget(target);
  expect(await found.fixedRecord(target.revision, target.id)).toEqual({
    manifestId: target.repository,
    record,
    problem: null,
  });
  // The same instance, not merely an equal one: a second lookup must not open the folder again.
  expect(await research.forTarget(target)).toBe(found);
});

test('a check says that edits are not committed and releases not verified', async () => {
  const project = await Project.create();
  const research = await project.init();
  await project.type('tag', 'yarex/release/2026-01-01');
  // Lies beside the metadata without belonging to it, and the check below must raise no issue
  // about it.
  await project.write('yarex/canvases.txt', 'not part of the record');
  const clean = await research.check({ deep: false });
  expect(clean.dimensions.signature).toBe('unknown');
  expect(clean.issues).toEqual([
    { code: 'U_EXTENSION', severity: 'info', message: '存在发布标签，本内核尚未验证发布签名。' },
  ]);

  await project.replace('yarex/manifest.json', ['研究', '探索']);
  const codes = async (revision: Revision | null) =>
    (await research.check({ revision, deep: false })).issues.map(({ code }) => code);
  // Null checks the working tree, where the edit shows; a revision checks the commit alone, so
  // only the release tag is left to report.
  expect(await codes(null)).toEqual(['U_EXTENSION', 'W_DIRTY_WORKTREE']);
  expect(await codes(await research.git.revision())).toEqual(['U_EXTENSION']);
});
