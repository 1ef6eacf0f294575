/*
 * Serves the state of the open project in two ways: a stream for chat events, and an answer that
 * leaves out what the page already has. For the answer, the account is read first and handed to
 * the snapshot, whose parts each have a revision. The page sends back the tag and revisions it got
 * before, and parts with another revision are sent.
 */
import { publicGeneration } from '#account/accounts';
import type { AccountService, StatePart, UnchangedState } from '#api/state';
import { failure } from '#base/failure';
import { browserScope } from '#host/browser-scope';
import { isStillOpen } from '#host/is-still-open';
import { present } from '#host/present';
import { type Call, get, Reply } from '#host/router';
import { jsonObject, streamText } from '#host/snapshot/json-text';
import type { Studio } from '#host/studio';

export const stateRoutes = [
  get('/api/chat/stream', ({ studio, response }) => {
    const { directory, conversation } = studio.space;
    const source = { directory, conversation: present(conversation, '对话') };
    // It goes on after the request, so for no account.
    studio.services.vontrel.withoutServiceContext(() => studio.chatStreams.open(response, source));
  }),

  get('/api/state', answerState),
];

async function answerState({ studio, url }: Call): Promise<Reply | UnchangedState> {
  const { space } = studio;
  const { directory } = space;
  const known = url.searchParams;
  const account = await readAccount(studio, directory);
  const snapshot = await studio.snapshots.read(account, { isNewPage: !known.has('known') });
  // The project may have been switched during the awaits above. The space and directory taken at
  // the start are compared with what is open now, so that no page gets the state of a project it
  // has left.
  if (!isStillOpen(studio, { space, directory })) {
    throw failure('E_INPUT', '正在切换项目，稍后再试。', { status: 503 });
  }
  const { tag, revisions, status, parts } = snapshot;
  const changed = (Object.keys(parts) as StatePart[]).filter(
    (name) => known.get(name) !== revisions[name],
  );
  // A query with `known` alone leaves every part in `changed` but names none, so a fitting tag is
  // enough for `unchanged`. With `chat=old` beside the same tag, `chat` is both changed and named,
  // and its fields are sent.
  if (known.get('known') === tag && !changed.some((name) => known.has(name))) {
    return { unchanged: true, tag };
  }
  const fields = changed.map((name) => parts[name].fields);
  const state = jsonObject({ tag, revisions, ...status }, Object.assign({}, ...fields));
  return new Reply(200, streamText(state));
}

/** Also brings the browser to the tabs of whoever asks. */
async function readAccount(
  { services: { vontrel }, options: { browser } }: Studio,
  directory: string,
): Promise<AccountService> {
  const context = await vontrel.serviceContext();
  const account = await vontrel.saved(context);
  browser?.setScope(directory, browserScope(account));
  return { site: context.origin, sessionGeneration: publicGeneration(account) };
}
