/*
 * Creates cards and changes them one at a time, each time answering with the new board. The
 * handlers only pick the known fields from the body and pass them to the research, which decides
 * whether they are acceptable. Changes of content, importance and parent all go through
 * `updateCard`, with the version that the page last saw.
 */
import type { CardEdit, CardMove, NewCard } from '#api/board';
import { failure } from '#base/failure';
import { boardReply } from '#host/board-reply';
import { type Call, post } from '#host/router';
import { textsOf } from '#host/texts-of';

/** The research checks what is written on a card: agents write on it, too. */
export const cardRoutes = [
  post('/api/cards', async (call) => {
    const { space } = call.studio;
    const input = (await call.json()) as Partial<NewCard>;
    const { role = 'question', importance, parentId, position } = input;
    const { title = '', content = '' } = textsOf(input);
    const texts = { title: title.trim(), content: content.trim() };
    const card = await space.research.addCard({ role, ...texts, importance, parentId });
    // `Object` turns a missing position into an empty one. `Number.isFinite` takes no strings, so
    // a place of '5' and '6' is ignored and the card is still added.
    const { x, y } = Object(position);
    if (Number.isFinite(x) && Number.isFinite(y)) {
      const place = { id: card.id, x: Math.round(x), y: Math.round(y) };
      // This needs the id of the card, so it can only follow `addCard`.
      await space.research.layout({ positions: [place] });
    }
    return boardReply(space, { card, status: 201 });
  }),

  post('/api/cards/:id/update', async (call) => {
    const { space } = call.studio;
    const input = (await call.json()) as CardEdit;
    const { title, content, role, importance, expectedVersion } = input;
    // Only these four fields get through; a parent sent along is dropped, as it has a route of its
    // own.
    const patch = { title, content, role, importance };
    const card = await space.research.updateCard(idOf(call), { patch, expectedVersion });
    return boardReply(space, { card });
  }),

  post('/api/cards/:id/importance', async (call) => {
    const { space } = call.studio;
    const { importance = 0, expectedVersion } = (await call.json()) as CardEdit;
    // A missing importance has become 0 and is refused here. `includes` compares strictly, so '3'
    // fails as well.
    if (![1, 2, 3, 4, 5].includes(importance)) {
      throw failure('E_INPUT', '请指定 1～5 的重要级。');
    }
    await space.research.updateCard(idOf(call), { patch: { importance }, expectedVersion });
    return boardReply(space);
  }),

  post('/api/cards/:id/parent', async (call) => {
    const { space } = call.studio;
    // A body without a parent means the same as null: the card is taken out from under its parent.
    const { parentId = null, expectedVersion } = (await call.json()) as CardMove;
    await space.research.updateCard(idOf(call), { patch: { parentId }, expectedVersion });
    return boardReply(space);
  }),

  post('/api/cards/:id/remove', async (call) => {
    const { space } = call.studio;
    // An id of any other type is not for this route to remove, though a material or a relation may
    // be named here as well as a card.
    await space.research.remove(idOf(call), { types: removable });
    return boardReply(space);
  }),

  post('/api/cards/:id/restore', async (call) => {
    const { space } = call.studio;
    await space.research.restore(idOf(call));
    return boardReply(space);
  }),
];

/** What a page can remove. */
export const removable = ['card', 'material', 'relation'];

/**
 * The empty default only satisfies the type: every route that calls this has `:id` in its pattern.
 */
function idOf({ params: { id = '' } }: Call): string {
  return id;
}
