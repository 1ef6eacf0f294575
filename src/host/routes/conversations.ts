/*
 * Starts, forks and configures conversations of the open project. Each handler gets its service
 * through a check that answers for a project space without one. Starting is the careful case: it
 * first makes sure that the page still means the project that is open.
 */
import { failure } from '#base/failure';
import { isStillOpen } from '#host/is-still-open';
import { present } from '#host/present';
import { post } from '#host/router';
import type { ProjectSpace } from '#host/services';
import { textsOf } from '#host/texts-of';

export const conversationRoutes = [
  post('/api/conversation/new', async (call) => {
    const { studio } = call;
    const { space } = studio;
    const body = await call.json();
    // A request that names no project means the current one.
    const { project: directory = space.directory, cardId } = textsOf(body);
    // This comes before anything is created. A page left over from another project would otherwise
    // start its conversation in the wrong place.
    if (!isStillOpen(studio, { space, directory })) throw failure('E_INPUT', '当前项目已切换。');
    const service = conversationOf(space);
    const started = await service.newConversation({ force: body.force === true, cardId });
    // Only a conversation about a card needs its list entry, so the others skip reading the list.
    if (!cardId) return started;
    const entries = await service.conversations();
    // Narrowing to the new conversation first means that the settings are applied to one entry
    // instead of the whole list. If the list does not hold it, conversationEntry is undefined.
    const own = entries.filter(({ id }) => id === started.conversation);
    const [conversationEntry] = space.conversationMeta?.apply(own) ?? own;
    return { ...started, conversationEntry };
  }),

  post('/api/conversation/fork', async (call) => {
    const { space } = call.studio;
    const { conversation } = await call.json();
    return conversationOf(space).forkConversation(String(conversation));
  }),

  post('/api/conversation/meta', async (call) => {
    const { space } = call.studio;
    // The id is split off, so that it says which conversation to update and is not among the
    // fields to be stored.
    const { conversation, ...fields } = await call.json();
    await present(space.conversationMeta, '对话设置').update(String(conversation), fields);
    return { ok: true };
  }),
];

function conversationOf({ conversation }: ProjectSpace) {
  return present(conversation, '对话');
}
