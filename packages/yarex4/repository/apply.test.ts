/*
 * Runs change sets against a project made afresh in each test and compares what git and the
 * working tree hold afterwards. A change either lands as one commit or is rejected with a code,
 * and the tests then look for leftovers in the files, the index and the revision. Revisions
 * returned by earlier calls are handed back as expectedRevision, so the order of the setup steps
 * decides which revision counts as old.
 */
import { describe, expect, test } from 'vitest';
import type { RepositoryChanges } from './apply.ts';
import { card, Project } from './fixture.ts';

const conversation = {
  format: 'yarex.conversation/4.1',
  id: 'start',
  createdAt: '2026-01-01T00:00:00Z',
};

describe('a change made from an older version', () => {
  test('is taken when only conversations and the files of the user moved on', async () => {
    const project = await Project.create();
    const research = await project.init();
    const { record, revision } = await research.create('card', card('一'));
    await research.saveConversationData({ conversations: [conversation] });
    await project.write('notes.txt', 'mine');
    await project.type('add', 'notes.txt');
    await project.type('commit', '-qm', 'notes');

    // Two commits have followed this revision, one with the conversation and one with notes.txt,
    // so it is no longer the head.
    const old = { expectedRevision: revision };
    // Conversations are part of this change, so assertExpected rejects it without looking at what
    // moved on.
    await expect(
      research.apply({ conversations: [{ ...conversation, title: '新' }] }, old),
    ).rejects.toMatchObject({ code: 'E_CONCURRENT' });
    await research.update(record.id, { body: { title: '二' } }, old);
    // The update just made has changed a record file, so the same old revision that was good
    // enough a moment ago is now refused.
    await expect(research.update(record.id, { body: { title: '三' } }, old)).rejects.toMatchObject({
      code: 'E_CONCURRENT',
      message: '研究版本已变化，请重新读取后修改。',
    });
  });
});

test('a change set without changes makes no commit', async () => {
  const project = await Project.create();
  const research = await project.init();
  const revision = await research.git.revision();
  // With nothing to write, remove or add, applyChanges returns early with the revision it started
  // from and no ids.
  expect(await research.apply({})).toEqual({ revision, issues: [] });
  const { manifest } = await research.context();
  // A manifest field set to the value it already has must not count as a change either.
  const same = { manifest: { name: manifest.name } };
  expect(await research.apply(same, { expectedRevision: revision })).toMatchObject({ revision });
});

test('what a file manager or an editor leaves beside the records holds nothing up', async () => {
  const project = await Project.create();
  const research = await project.init();
  // Both files are untracked and lie in a metadata folder, where the check for a clean tree would
  // stop the commit if it counted them.
  await project.write('yarex/records/.DS_Store', 'view');
  await project.write('yarex/records/.a.json.swp', 'edit');
  await research.create('card', card('一'));
  expect((await research.context()).records.size).toBe(1);
});

describe('when a commit fails', () => {
  test.each<[string, (project: Project) => Promise<unknown>]>([
    [
      'because another program holds the branch',
      async (project) => {
        // Git creates this lock file itself before it moves a branch, so a lock that already
        // exists makes the commit fail. The name printed ends in a newline, which would otherwise
        // end up in the path.
        const branch = (await project.type('symbolic-ref', 'HEAD')).trim();
        await project.write(`.git/${branch}.lock`, '');
      },
    ],
    [
      'because a filter of the user fails',
      async (project) => {
        // Only data.bin gets the filter, and it comes in through extraFiles, which
        // findCommittableFiles does not look at. The failure is thus left to git.
        await project.write('.git/info/attributes', 'data.bin filter=broken');
        await project.type('config', 'filter.broken.clean', 'false');
        // Without this, git would take the content unfiltered when the clean command fails, and
        // the commit would succeed.
        await project.type('config', 'filter.broken.required', 'true');
      },
    ],
  ])('%s, everything is as it was', async (_, prepare) => {
    const project = await Project.create();
    const research = await project.init();
    const { record: kept } = await research.create('card', card('一'));
    const { record: removed, revision } = await research.create('card', card('二'));
    await research.saveConversationData({ conversations: [conversation] });
    await project.write('data.bin', 'data');
    // Staged in one version and edited to another, the file shows as AM in the status. Unstaging
    // it or staging it again while putting things back would change that.
    await project.write('draft.txt', 'staged');
    await project.type('add', 'draft.txt');
    await project.write('draft.txt', 'edited since');
    await prepare(project);
    const look = async () => [await project.files(), await project.type('status', '--porcelain')];
    const before = await look();

    // One change set mixes a rewritten record, a new one, a removed one, a removed folder, a path
    // that does not exist and an extra file, so that each kind of step has to be undone.
    const changes: RepositoryChanges = {
      records: [{ id: kept.id, body: { title: '三' } }, newCard()],
      remove: [removed.id],
      removePaths: ['yarex/conversations/start', 'never/there'],
      extraFiles: ['data.bin'],
    };
    // Read anew because saving the conversation made another commit. As removePaths reaches into
    // the conversations, the older revision would end in E_CONCURRENT before any file is written.
    const options = { expectedRevision: await research.git.revision() };
    await expect(research.apply(changes, options)).rejects.toMatchObject({ code: 'E_GIT' });
    expect(await look()).toEqual(before);
    expect(revision).not.toBe(options.expectedRevision);
  });
});

test('a commit that a record cites is kept, whatever becomes of the branch', async () => {
  const project = await Project.create();
  const research = await project.init();
  const { record, revision } = await research.create('card', card('一'));
  const repository = (await research.context()).manifest.id;
  const target = {
    kind: 'record',
    id: record.id,
    repository,
    revision: revision as string,
  } as const;
  const refs = [{ key: 'source', rel: 'basis', target }];
  // The cited commit has no pin yet. pinDependencies adds it and the warning about it is dropped,
  // hence no issues.
  expect((await research.create('card', card('二'), { refs })).issues).toEqual([]);
  expect(await research.git.pinPresent(target.revision)).toBe(true);
});

test('records take the format of the research when it is upgraded', async () => {
  const project = await Project.create();
  const research = await project.init({ formatVersion: '4' });
  const { record, revision } = await research.create('card', card('一'));
  expect(record.format).toBe('yarex.record/4');
  // The record is named by its id alone, so its body has to come through unchanged while its
  // format follows the manifest.
  const changes = { manifest: { format: 'yarex.repository/4.1' }, records: [{ id: record.id }] };
  await research.apply(changes, { expectedRevision: revision, migrating: true });
  expect((await research.read(record.id)).record).toEqual({
    ...record,
    format: 'yarex.record/4.1',
  });
});

test('only what changed is committed, whatever the files are called', async () => {
  const project = await Project.create();
  const research = await project.init();
  // Names that git could take for an option, a pattern or pathspec magic. Read as a pattern,
  // a[1].txt would match a1.txt, which is staged but not part of the change.
  const names = ['-x.txt', 'a[1].txt', 'a1.txt', '"q" *.txt', '数据.txt', ':(top)b.txt'];
  for (const name of names) await project.write(name, name);
  await project.type('add', '--', './a1.txt');
  const extraFiles = names.filter((name) => name !== 'a1.txt');
  await research.apply({ extraFiles });
  // With -z the names come unquoted and end in a NUL, and the empty piece after the last one is
  // filtered out.
  const committed = await project.type('show', '--format=', '--name-only', '-z');
  expect(committed.split('\0').filter(Boolean).sort()).toEqual(extraFiles.sort());
  expect(await project.type('status', '--porcelain')).toBe('A  a1.txt\n');
});

// The second case names a canvas that does not exist, which shows only once the whole draft is
// checked.
test.each<[string, RepositoryChanges, string]>([
  ['leads out of the project', { removePaths: ['../x'] }, 'E_PATH'],
  [
    'would make the research wrong',
    { manifest: { defaultCanvas: crypto.randomUUID() } },
    'E_REF_KEY',
  ],
])('a change that %s leaves no trace', async (_, changes, code) => {
  const project = await Project.create();
  const research = await project.init();
  const revision = await research.git.revision();
  const before = await project.files();
  // A valid new card goes along with each bad change, so a card file left behind would show in the
  // comparison.
  const apply = research.apply(
    { records: [newCard()], ...changes },
    { expectedRevision: revision },
  );
  await expect(apply).rejects.toMatchObject({ code });
  expect([await project.files(), await research.git.revision()]).toEqual([before, revision]);
});

function newCard() {
  return { id: crypto.randomUUID(), type: 'card', refs: [], body: card('新') };
}
