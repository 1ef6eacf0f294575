/*
 * Tests which versions of each record YarexHistory finds in a git repository, through merges,
 * resets, rewritten branches and shallow clones. start sets up a project with helpers that write
 * records and commit them; read asks for the history up to the current commit and reduces it to
 * lists of titles by record id. The order of such a list is the order of the versions. A second
 * YarexHistory on the same core plays a later opening: it shares the project folder but no memory
 * with the first.
 */
import { symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { recordPath } from '#yarex4/format';
import type { YarexRepository } from '#yarex4/repository';
import { card, Project } from '#yarex4/repository/fixture';
import { YarexHistory } from './history.ts';

const a = '0198c5a2-7a3e-7b1c-8d2e-0123456789ab';
const b = '0198c5a2-7a3e-7b1c-8d2e-0123456789ac';
const c = '0198c5a2-7a3e-7b1c-8d2e-0123456789ad';

/** A project whose user edits cards and commits them in a terminal, and its history. */
async function start() {
  const project = await Project.create();
  const core = await project.init();
  const history = new YarexHistory(core, { commitTimes: new Map() });
  // Writes the JSON straight to its path, past the repository's own methods, as an editor would.
  const write = (id: string, title: string) =>
    project.write(
      recordPath(id),
      JSON.stringify({ format: 'yarex.record/4.1', id, type: 'card', refs: [], body: card(title) }),
    );
  const commit = async (message: string) => {
    // With -A removals are staged too, which the tests need after project.remove. Naming the
    // folder keeps the state under .sylvent out of the commits.
    await project.type('add', '-A', 'yarex');
    await project.type('commit', '-qm', message);
  };
  return { project, core, history, write, commit };
}

async function read(core: YarexRepository, history: YarexHistory) {
  // Needs a commit to start from, so each test commits before it reads.
  const entries = await history.read((await core.git.revision()) as string);
  return Object.fromEntries(
    Array.from(entries, ([id, { list }]) => [id, list.map(({ raw }) => raw.body.title)]),
  );
}

describe('the versions of a record', () => {
  test('are those that each commit left, also once it is removed', async () => {
    const { project, core, history, write, commit } = await start();
    for (const title of ['one', 'two', 'three']) {
      await write(a, title);
      await commit(title);
    }
    expect(await read(core, history)).toEqual({ [a]: ['one', 'two', 'three'] });
    await project.remove(recordPath(a));
    await write(b, 'other');
    await commit('removed');
    const removing = await core.git.revision();
    // Removing a record adds no version to its list and takes none away.
    expect(await read(core, history)).toEqual({ [a]: ['one', 'two', 'three'], [b]: ['other'] });
    // The removal still counts as a change: changedRevision names the commit that removed the
    // record, though the list ends with an earlier one.
    expect((await history.read(removing as string)).get(a)?.changedRevision).toBe(removing);
  });

  test('stay the same objects until the record changes', async () => {
    const { core, history, write, commit } = await start();
    await write(a, 'a');
    await write(b, 'b');
    await commit('both');
    const before = await history.read((await core.git.revision()) as string);
    await write(b, 'b2');
    await commit('one');
    const after = await history.read((await core.git.revision()) as string);
    // Compared by identity, not by content: a commit that leaves a record alone must also leave
    // its entry the same object.
    expect(after.get(a)).toBe(before.get(a));
    expect(after.get(b)).not.toBe(before.get(b));
  });

  test('follow the branch when it is set back', async () => {
    const { project, core, history, write, commit } = await start();
    for (const title of ['one', 'two']) {
      await write(a, title);
      await commit(title);
    }
    // Makes this history know both versions, so that the next read has to let go of one.
    await read(core, history);
    await project.type('reset', '-q', '--hard', 'HEAD~1');
    expect(await read(core, history)).toEqual({ [a]: ['one'] });
  });

  test('are only those that a merge kept, and what the merge itself made', async () => {
    const { project, core, history, write, commit } = await start();
    await write(a, 'base');
    await write(b, 'base');
    await commit('base');
    await project.type('checkout', '-qb', 'side');
    await write(a, 'side');
    await write(b, 'side');
    await write(c, 'gone');
    await commit('side');
    await project.remove(recordPath(c));
    await commit('removed');
    await project.type('checkout', '-q', '-');
    await write(a, 'main');
    await write(b, 'main');
    await commit('main');
    // The merge stops at the conflicts and git reports failure, which is expected; the commit
    // below concludes it with the contents written in between.
    await project.type('merge', '-q', 'side').catch(() => {}); // both sides changed both records
    // This text is on neither side, so the merge itself makes a version. For the other record the
    // text of the side branch is taken, which adds none, and the version called main drops out.
    await write(a, 'both');
    await write(b, 'side');
    await commit('merge');
    const merged = await read(core, history);
    expect(merged[b]).toEqual(['base', 'side']);
    // Sorted because the test leaves open how versions from the two branches are ordered; only the
    // merge's own must come last.
    expect(merged[a]?.toSorted()).toEqual(['base', 'both', 'main', 'side']);
    expect(merged[a]?.at(-1)).toBe('both');
    expect(merged[c]).toEqual(['gone']); // it can still be restored
    await write(b, 'later');
    await commit('later');
    // The version that the merge dropped does not return when a later commit builds on it.
    expect((await read(core, history))[b]).toEqual(['base', 'side', 'later']);
  });

  test('are known from one opening to the next, also when the branch was rewritten', async () => {
    const { project, core, history, write, commit } = await start();
    await write(a, 'one');
    await commit('one');
    await read(core, history);
    await write(a, 'two');
    await commit('two');
    // Starts without anything in memory, so each opening depends on what the project folder holds.
    const open = async () => read(core, new YarexHistory(core, { commitTimes: new Map() }));
    expect(await open()).toEqual({ [a]: ['one', 'two'] });
    await write(a, 'other');
    await project.type('commit', '-qa', '--amend', '-m', 'other');
    // The reflog would keep the replaced commit alive. Once it is expired, gc can delete that
    // commit, and git no longer knows the revision that the last opening read up to.
    await project.type('reflog', 'expire', '--expire=now', '--all');
    await project.type('gc', '-q', '--prune=now');
    expect(await open()).toEqual({ [a]: ['one', 'other'] });
  });

  test('of a shallow clone are all there once the rest is fetched', async () => {
    const { project, core, write, commit } = await start();
    await write(a, 'one');
    await commit('one');
    await write(a, 'two');
    await commit('two');
    // A commit listed in this file is treated by git as having no parents, so the first commit is
    // out of sight as in a clone of depth one, although its objects are still there.
    await project.write('.git/shallow', await project.type('rev-parse', 'HEAD'));
    const open = async () => read(core, new YarexHistory(core, { commitTimes: new Map() }));
    expect(await open()).toEqual({ [a]: ['two'] });
    await project.remove('.git/shallow');
    // What was read while the clone was shallow must not pass for the whole history afterwards.
    expect(await open()).toEqual({ [a]: ['one', 'two'] });
  });

  test('are read also where nothing can be written, and whatever git is set to', async () => {
    const { project, core, history, write, commit } = await start();
    // With this setting git log shows no changes for a commit without parents, so a history that
    // relied on the default would miss the first version.
    await project.type('config', 'log.showRoot', 'false');
    await write(a, 'one');
    await commit('one');
    const tree = (await project.type('rev-parse', 'HEAD^{tree}')).trim();
    // Without a parent given, commit-tree makes a root commit from the same tree. After the reset
    // it is the whole branch, so the record first appears in a root commit.
    const first = (await project.type('commit-tree', tree, '-m', 'first')).trim();
    await project.type('reset', '-q', '--hard', first);
    // A file below this path makes it a folder, so no file can be written there; reading must
    // succeed all the same.
    await project.write('.sylvent/state/history.jsonl/in-the-way', '');
    expect(await read(core, history)).toEqual({ [a]: ['one'] });
  });

  test('skip what was no JSON when it was committed', async () => {
    const { project, core, history, write, commit } = await start();
    await write(a, 'one');
    await commit('one');
    // Text like that of an unresolved conflict. The commit yields no version, while those before
    // and after it are kept.
    await project.write(recordPath(a), '<<<<<<< HEAD');
    await commit('conflict');
    await write(a, 'mended');
    await commit('mended');
    expect(await read(core, history)).toEqual({ [a]: ['one', 'mended'] });
  });

  test('of a link cannot be read', async () => {
    const { project, core, history, commit } = await start();
    await project.write('yarex/records/x', '');
    // Lets git record the link as a link and not as a plain file, whatever the platform's default
    // is.
    await project.type('config', 'core.symlinks', 'true');
    await symlink('x', join(project.directory, recordPath(a)));
    await commit('link');
    // Unlike broken JSON, a link is not skipped: the whole read fails.
    await expect(read(core, history)).rejects.toThrow('历史研究对象不是普通文件。');
  });
});

test('one commit leads to another on one line of commits; where branches met only git can tell', async () => {
  const { project, core, history, write, commit } = await start();
  await write(a, 'one');
  await commit('one');
  const first = (await core.git.revision()) as string;
  await write(a, 'two');
  await commit('two');
  const second = (await core.git.revision()) as string;
  // isAtOrBefore answers at once and not with a promise, so the commits have to be read
  // beforehand.
  await history.read(second);
  // A commit counts as at or before itself. For an unknown revision the answer is undefined, which
  // means that it cannot tell and must not be taken for false.
  expect([
    history.isAtOrBefore(first, second),
    history.isAtOrBefore(second, first),
    history.isAtOrBefore(first, first),
    history.isAtOrBefore('git:sha1:unknown', second),
  ]).toEqual([true, false, true, undefined]);
  // Branches off at the first commit, so the second commit and the one on side have the same
  // parent until the merge joins them.
  await project.type('checkout', '-qb', 'side', 'HEAD~1');
  await write(b, 'b');
  await commit('side');
  await project.type('merge', '-q', '--no-edit', '-');
  await history.read((await core.git.revision()) as string);
  // The same question was answered with true while the commits lay on one line; after the merge it
  // is left to git.
  expect(history.isAtOrBefore(first, second)).toBeUndefined();
});
