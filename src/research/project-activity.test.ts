/*
 * Checks the activity feed against real commits in a fixture repository. Each test gets its own
 * project from start, changes records through the core or through plain git commands, and compares
 * the pages that the feed then returns. Covered are how commits are grouped into batches, who is
 * named for them, paging, details of a batch, and histories with branches.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import type { RepositoryChanges } from '#yarex4/repository';
import { card, Project } from '#yarex4/repository/fixture';
import { YarexHistory } from './history.ts';
import type { BatchView } from './project-activity/describe.ts';
import { type ActivityPage, ProjectActivity } from './project-activity.ts';
import { activityMessage } from './records/activity-message.ts';

const human = { kind: 'human', name: '林' };
/**
 * One activity id is shared by all commits that use this author, and the tests that expect a
 * single batch for the agent depend on it.
 */
const agent = { kind: 'agent', name: 'codex', for: '林', activity: randomUUID() };

async function start() {
  const project = await Project.create();
  const core = await project.init();
  // Each call makes a fresh reader with its own history over the same repository, so a reader that
  // has followed the changes can be compared with one that starts anew.
  const open = () =>
    new ProjectActivity({ core, history: new YarexHistory(core, { commitTimes: new Map() }) });
  const activity = open();
  const apply = async (changes: RepositoryChanges, author: unknown, message = '研究') => {
    // The revision is read right before each change, since the tests also commit past the core
    // with git. A repository without a revision gives undefined instead of null.
    const expectedRevision = (await core.git.revision()) ?? undefined;
    await core.apply(changes, { message: activityMessage(message, author), expectedRevision });
  };
  const add = async (title: string, author: unknown = human) => {
    const id = randomUUID();
    await apply({ records: [{ id, type: 'card', refs: [], body: card(title) }] }, author);
    return id;
  };
  const edit = (id: string, title: string, author: unknown = human) =>
    apply({ records: [{ id, body: { title } }] }, author);
  return { project, activity, open, apply, add, edit };
}

/** Who did what, as a page of the feed tells it. */
async function readPage(activity: ProjectActivity, query = {}) {
  const { batches } = (await activity.read(query)) as ActivityPage;
  // Each batch becomes one row, the actor's name first and then entries such as 'add A'.
  return batches.map(({ actor, items }) => [
    actor.name,
    ...items.map(({ change, title }) => `${change} ${title}`),
  ]);
}

test('all that an agent did in one turn stands together, whatever others did meanwhile', async () => {
  const { activity, add, edit } = await start();
  expect(await activity.read()).toMatchObject({ batches: [], next: null });
  // The agent's four commits become two entries. A is added and renamed, which counts as one
  // addition under its last title, A2; B is renamed and renamed back, which leaves 'add B'. The
  // human's commit in between does not split the batch, and the agent stands first because its
  // last commit is the newest.
  const a = await add('A', agent);
  await add('H');
  await edit(a, 'A2', agent);
  const b = await add('B', agent);
  await edit(b, 'gone', agent);
  await edit(b, 'B', agent);
  expect(await readPage(activity)).toEqual([
    ['codex', 'add B', 'add A2'],
    ['林', 'add H'],
  ]);
});

test('nothing is shown of what was taken back at once, or changes no field', async () => {
  const { project, activity, add, edit, apply } = await start();
  const id = await add('A');
  const before = await readPage(activity);
  // The two edits cancel each other out, and the replacement below puts a blank into the file
  // without changing a field. Neither may alter the page.
  await edit(id, 'B', agent);
  await edit(id, 'A', agent);
  await project.replace(`yarex/records/${id}.json`, ['{\n', '{ \n']);
  await project.type('commit', '-qam', 'blanks');
  expect(await readPage(activity)).toEqual(before);
  // The removal forms a batch of its own beside the earlier addition by the same person, and still
  // tells the title of the record that is gone.
  await apply({ remove: [id] }, human);
  expect(await readPage(activity)).toEqual([['林', 'remove A'], ...before]);
});

test('whoever a commit does not name properly is the person that git names', async () => {
  const { project, activity, add } = await start();
  const id = await add('A');
  // These commits go past activityMessage: the first message has no activity line at all, the
  // second has one that does not name an author properly. Both have to fall back to the name in
  // git.
  const edit = async (titles: [string, string], message: string) => {
    await project.replace(`yarex/records/${id}.json`, titles);
    await project.type('commit', '-qam', message);
  };
  await edit(['"A"', '"B"'], 'in an editor');
  await edit(['"B"', '"C"'], 'damaged\n\nSylvent-Activity: e30');
  expect(await readPage(activity)).toEqual([
    ['user', 'edit C'],
    ['user', 'edit B'],
    ['林', 'add A'],
  ]);
});

describe('the feed', () => {
  test('comes in pages that stay the same while the research goes on', async () => {
    const { activity, add } = await start();
    // Eleven additions by a human without an activity id make eleven batches, one more than a page
    // holds; next is therefore the offset 10.
    for (let count = 1; count <= 11; count++) await add(String(count));
    const first = (await activity.read()) as ActivityPage;
    expect([first.batches.length, first.next]).toEqual([10, 10]);
    await add('later');
    // The head ties the second page to the state of the first. Counted from the newest state,
    // offset 10 would start at '2', because 'later' has moved every batch down by one; with the
    // old head it still gives '1'.
    const query = { head: first.head ?? '', offset: 10 };
    expect(await activity.read(query)).toMatchObject({ batches: [{ total: 1 }], next: null });
    expect(await readPage(activity, query)).toEqual([['林', 'add 1']]);
  });

  test('tells of a batch by three examples, and all of it to who asks', async () => {
    const { activity, add, apply } = await start();
    // Both records are committed beforehand, so that the single change below can edit one and
    // remove the other in the same batch as three additions.
    const [removed, edited] = [await add('R'), await add('E')];
    const added = ['A1', 'A2', 'A3'].map((title) => ({
      id: randomUUID(),
      type: 'card',
      refs: [],
      body: card(title),
    }));
    const more = { category: 'code-audit' };
    const change = { id: edited, body: { content: 'new', extensions: { 'sylvent.card': more } } };
    await apply({ records: [...added, change], remove: [removed] }, human);
    const { batches } = (await activity.read()) as ActivityPage;
    const [batch] = batches;
    expect(batch).toMatchObject({ counts: { add: 3, edit: 1, remove: 1 }, total: 5 });
    // The batch counts 3 + 1 + 1 = 5 changes but shows a few examples. The set asks that each kind
    // of change is among them, without fixing their order.
    expect(new Set(batch?.items.map(({ change }) => change))).toEqual(
      new Set(['add', 'edit', 'remove']),
    );
    const whole = (await activity.read({ batch: batch?.id })) as { batch: BatchView };
    expect(whole.batch.items).toHaveLength(5);
    const item = whole.batch.items.find(({ id }) => id === edited);
    expect(item).toMatchObject({ kind: 'card', title: 'E', category: 'code-audit', chart: false });
    // Batch id and item key together lead to the changed fields. A text that was empty before
    // shows as an empty string, a member that did not exist as null, and an object as indented
    // JSON.
    expect(await activity.read({ batch: batch?.id, item: item?.key })).toEqual({
      fields: [
        { field: 'content', before: '', after: 'new' },
        {
          field: 'extensions',
          before: null,
          after: JSON.stringify({ 'sylvent.card': more }, null, 2),
        },
      ],
    });
  });

  test('tells the newest first, also where branches met, and whether it was followed or read anew', async () => {
    const { project, activity, open, add } = await start();
    const addOn = async (title: string, day: number) => {
      // Set dates keep the order of the commits clear across branches, where commits made within
      // the same second could not be told apart by time.
      project.environment.GIT_COMMITTER_DATE = `2040-01-0${day}T00:00:00Z`;
      await add(title);
    };
    await addOn('base', 1);
    // This early read gives the reader a state to follow on from; without it, the comparison at
    // the end would not cover a reader that keeps up with changes.
    await activity.read();
    await project.type('checkout', '-qb', 'side');
    await addOn('side', 2);
    const side = await project.type('rev-parse', 'HEAD');
    await project.type('checkout', '-q', '-');
    await addOn('main', 3);
    // The side branch is not merged yet, so its commit is no part of the current history and
    // cannot serve as a head. The trim removes the line break that git prints after the hash.
    expect(await activity.read({ head: side.trim() })).toBeNull();
    await activity.read();
    await project.type('merge', '-q', '--no-edit', 'side');
    await addOn('last', 4);
    // The order follows the dates, from day 4 down to day 1, and the merge commit adds no batch of
    // its own.
    expect(await readPage(activity)).toEqual(
      ['last', 'main', 'side', 'base'].map((title) => ['林', `add ${title}`]),
    );
    // The reader that was there throughout has to give the same result as one opened now.
    expect(await activity.read()).toEqual(await open().read());
  });

  test('knows nothing of other commits and batches', async () => {
    const { activity } = await start();
    // A symbolic name, a well-formed hash that belongs to no commit here and an unknown batch id
    // all have to answer null instead of throwing.
    for (const query of [{ head: 'HEAD' }, { head: '0'.repeat(40) }, { batch: 'x' }]) {
      expect(await activity.read(query)).toBeNull();
    }
  });
});
