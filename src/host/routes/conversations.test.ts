/*
 * Checks what the route for a new conversation passes on and sends back, using a real host whose
 * conversation services are replaced by small fakes.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

test('a conversation about a card comes with its entry in the list', async () => {
  // The fake returns the options it was given, so the test can read in the reply what the route
  // passed on. The new conversation is second in the list, so taking the first entry would fail.
  const conversation = {
    newConversation: async (options: object) => ({ conversation: 'b', options }),
    conversations: async () => [{ id: 'a' }, { id: 'b' }],
  };
  const conversationMeta = {
    apply: (entries: object[]) => entries.map((entry) => ({ ...entry, pinned: true })),
  };
  Object.assign(host.studio.space, { conversation, conversationMeta });
  // The host is shared by the file, so the fakes must not outlive the test.
  onTestFinished(() => {
    Object.assign(host.studio.space, { conversation: null, conversationMeta: null });
  });
  const start = (body: object) => host.ask('POST', '/api/conversation/new', body);

  // The text "yes" is not true, so force arrives as false.
  const about = await start({ project: host.directory, force: 'yes', cardId: 'card' });
  expect(about.body).toEqual({
    conversation: 'b',
    options: { force: false, cardId: 'card' },
    conversationEntry: { id: 'b', pinned: true },
  });
  // Without a card there is no conversationEntry. The undefined cardId does not disturb toEqual.
  const plain = await start({ force: true });
  expect(plain.body).toEqual({ conversation: 'b', options: { force: true } });
  const elsewhere = await start({ project: '/other' });
  expect(elsewhere).toMatchObject({ status: 400, body: { error: '当前项目已切换。' } });
});
