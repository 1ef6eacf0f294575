/*
 * Handles the writes to the canvas: saving it, and removing, clearing or restoring what lies on
 * it. The changes go to the research of the open project, and the reply is the resulting board,
 * except after a mere move of the view. This code checks only that lists are lists and that the
 * project is still open; ids and relations are left to the research.
 */
import type { BoardChange } from '#api/board';
import { failure } from '#base/failure';
import { isText } from '#core/record-values';
import { boardReply } from '#host/board-reply';
import { isStillOpen } from '#host/is-still-open';
import { type Call, patch, post } from '#host/router';
import type { ProjectSpace } from '#host/services';
import { activityAuthor } from '#research/records/activity-message';
import { rootOf } from '#view/version-handle';
import { removable } from './cards.ts';

export const boardRoutes = [
  patch('/api/board', saveBoard),

  post('/api/board/remove', async (call) => {
    const { space } = call.studio;
    const ids = await readIds(call);
    await space.research.removeMany(ids, { types: removable, author: authorOf(space) });
    return boardReply(space);
  }),

  post('/api/board/clear', async ({ studio: { space } }) => {
    const { nodes } = await space.research.board();
    // Materials stay on an emptied canvas; only the ids of the other nodes are passed on.
    const cards = nodes.filter(({ kind }) => kind !== 'material').map(({ id }) => id);
    const removal = { types: ['card'], author: authorOf(space), reason: '清空画布' };
    await space.research.removeMany(cards, removal);
    return boardReply(space);
  }),

  post('/api/board/restore', async (call) => {
    const { space } = call.studio;
    await space.research.restoreMany(await readIds(call), { author: authorOf(space) });
    return boardReply(space);
  }),
];

/** Pages send this a moment after each change on their canvas, also when one only looked around. */
async function saveBoard(call: Call) {
  const { studio } = call;
  // Taken once, so that a switch during the waits below cannot send the rest of this change into
  // another project.
  const { space } = studio;
  const { directory, ...change } = readChange(await call.json());
  const assertOpen = () => {
    if (isStillOpen(studio, { space, directory })) return;
    throw failure('E_INPUT', '当前项目已切换，请重新打开后再保存。', { status: 409 });
  };
  assertOpen();
  const { view, project, ...lists } = change;
  // Only a view, with no name and four empty lists, takes the short way. A view sent along with
  // one moved card is a full change.
  if (view && !project && Object.values(lists).every(({ length }) => length === 0)) {
    await space.research.layout({ view });
    assertOpen();
    call.keepSnapshot();
    return { ok: true };
  }
  await changeCanvas(space, change);
  // The write went to the space taken above. If the project was switched meanwhile, the page gets
  // 409 instead of a board that it no longer shows.
  assertOpen();
  return boardReply(space);
}

/** Places and relations are checked by the research, which has the cards. */
function readChange(input: Partial<BoardChange>) {
  // The defaults stand in for missing lists only; an explicit null reaches `assertLists` and is
  // refused.
  const { positions = [], release = [], addEdges = [], removeEdgeIds = [] } = input;
  const lists = { positions, release, addEdges, removeEdgeIds };
  assertLists(lists);
  const { directory, project, view } = input;
  // A name that is not text becomes undefined and so counts as no renaming.
  return { directory, view, project: isText(project) ? project : undefined, ...lists };
}

async function changeCanvas(
  space: ProjectSpace,
  { addEdges, removeEdgeIds, ...layout }: Omit<ReturnType<typeof readChange>, 'directory'>,
): Promise<void> {
  const { research } = space;
  const joined = addEdges.flatMap(({ from, to }) => [from, to]);
  for (const id of joined) await research.native(rootOf(id)); // fails before anything is written
  await research.layout(layout);
  const author = authorOf(space);
  for (const { from, to, label } of addEdges) {
    await research.relate({ from, to, meaning: isText(label) ? label : '关联' }, author);
  }
  const types = ['relation'];
  // An unknown id or one of another type gives undefined, which is not false, and drops out
  // together with relations already removed. Sending the same removal twice is therefore harmless.
  const removed = removeEdgeIds.filter((id) => research.entity(id, types)?.removed === false);
  await research.removeMany(removed, { types, author });
}

/** The person at this computer; all that one request changes is one activity. */
function authorOf({ research }: ProjectSpace) {
  return activityAuthor(research.human(), {});
}

async function readIds(call: Call): Promise<readonly string[]> {
  const { ids = [] } = (await call.json()) as { ids?: readonly string[] };
  assertLists({ ids });
  return ids;
}

function assertLists(lists: object): void {
  for (const [name, list] of Object.entries(lists)) {
    // Entries are taken apart later, as in `{ from, to }`, which would throw a TypeError on null.
    // The key of each list names it in the message, which is why callers wrap a list as `{ ids }`.
    if (Array.isArray(list) && !list.includes(null)) continue;
    throw failure('E_INPUT', `${name} 需要是数组。`);
  }
}
