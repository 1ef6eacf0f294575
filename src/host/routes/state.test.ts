/*
 * Checks what a page gets of the project's state, both by asking and by listening to the chat
 * stream. The first group works on the real project of a host that all tests share, so a card
 * written in one test is still there later. The second group puts a made-up conversation into that
 * project before each test. `read` and `since` play the page: one asks, the other turns a former
 * answer into the query that says what the page has.
 */
import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { get, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ChatEvent } from '#api/state';
import { eventFrame, events } from '#base/event-stream';
import { startHost, type TestHost } from '#host/fixture';
import type { Conversation } from '#host/services';
import type { RunView } from '#rules/presentation/run-view';
import { recordPath } from '#yarex4/format';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

/**
 * Without a query this asks as a new page does, since `known` is missing then.
 */
const read = async (query: object = {}) =>
  (await host.ask('GET', `/api/state?${new URLSearchParams({ ...query })}`)).body;

/** What a page asks for that has this state. */
const since = ({ tag, revisions }: Awaited<ReturnType<typeof read>>) => ({
  known: tag,
  ...revisions,
});

describe('the state of a project', () => {
  test('is all there for a new page', async () => {
    // One matcher serves for the tag and the four revisions. It checks their form, 32 hex digits,
    // and not that they are equal.
    const tag = expect.stringMatching(/^[0-9a-f]{32}$/);
    expect(await read()).toEqual({
      tag,
      revisions: { board: tag, experiments: tag, chat: tag, workspace: tag },
      accountService: { site: expect.stringMatching(/^https:/), sessionGeneration: null },
      experimentError: null,
      modelCatalogVersion: expect.any(Number),
      directory: host.directory,
      workspaceRevision: 0,
      terminals: [],
      browsers: { available: false, tabs: [] },
      projectSync: null,
      board: await host.studio.space.research.board(),
      experiments: [],
      runs: [],
      conversations: [],
      goals: {},
      externalChat: { links: {}, error: null },
      workspaceFolders: [],
      workspaceFiles: [],
    });
  });

  test('comes without what a page has', async () => {
    const state = await read();
    const { tag } = state;
    expect(await read(since(state))).toEqual({ unchanged: true, tag });
    // The tag alone does as well: no part is named in the query, so none is named with another
    // revision.
    expect(await read({ known: tag })).toEqual({ unchanged: true, tag });
    const { board, experiments, workspaceFolders, workspaceFiles, ...rest } = state;
    // The tag still fits, but 'old' is not the revision of `chat`, so the fields of that part come
    // again. Those of the board, the experiments and the workspace stay out, while the tag,
    // revisions and status come with every full answer.
    expect(await read({ ...since(state), chat: 'old' })).toEqual(rest);
  });

  test('has every edit, also one in an editor', async () => {
    const before = await read();
    const { card } = (await host.ask('POST', '/api/cards', { content: '为什么？' })).body;
    const edited = await read(since(before));
    expect(edited).toMatchObject({ board: { nodes: [{ content: '为什么？' }] } });
    // `runs` belongs to the chat part, whose revision the new card does not touch.
    expect(edited).not.toHaveProperty('runs');
    const file = join(host.directory, recordPath(card.id));
    // Writes to the card's record past the host, as an editor would. Nothing tells the host of it,
    // so the reading is repeated for up to 5 seconds until the new text shows.
    await writeFile(file, (await readFile(file, 'utf8')).replaceAll('为什么？', '怎么办？'));
    await vi.waitFor(async () => {
      const later = await read(since(edited));
      expect(later).toMatchObject({ board: { nodes: [{ content: '怎么办？' }] } });
    }, 5000);
  });

  test('shows to new pages alone where somebody looked last', async () => {
    const before = await read();
    const view = { x: 1, y: 2, z: 3 };
    await host.ask('PATCH', '/api/board', { directory: host.directory, view });
    // The saved view changes neither the tag nor a revision the page has, so an open page is not
    // moved to where another one looked. A page without a tag gets the view with the board.
    expect(await read(since(before))).toEqual({ unchanged: true, tag: before.tag });
    expect((await read()).board).toMatchObject({ view, viewSaved: true });
  });
});

describe('while an agent works', () => {
  const finished = createRun({ id: 'old', status: 'completed' });
  let live: RunView;
  let changed: (run: string) => void;
  let named: Parameters<Conversation['subscribeTitles']>[0];
  // Takes 100 ms, so that two requests sent together both arrive while the first reading is under
  // way. `live` is looked up at each call, so a test changes the answer by giving it a new run.
  const runs = vi.fn(() => setTimeout(100, [live, finished]));

  beforeEach(() => {
    live = createRun({ id: 'new', status: 'running' });
    runs.mockClear();
    const conversation: Partial<Conversation> = {
      active: { id: 'new' },
      activeRuns: new Map([['new', null]]),
      runs,
      run: async () => live,
      // The older one is given first, while the state is expected to list 'b' before 'a', the
      // latest change on top.
      conversations: async () => [
        { id: 'a', updatedAt: '2026-01-01' },
        { id: 'b', updatedAt: '2026-01-02' },
      ],
      goals: async () => ({}),
      // Names the run 'old' as the source of whatever id is asked for.
      sourceOf: async (ids) => new Map(ids.map((id) => [id, 'old'])),
      // Keeps the listener, so that a test can announce a change itself by calling `changed`, or
      // `named` for a title. Both are there only after something has subscribed.
      subscribe(listener) {
        changed = listener;
        return () => {};
      },
      subscribeTitles(listener) {
        named = listener;
        return () => {};
      },
      stop: async () => {},
    };
    Object.assign(host.studio.space, { conversation });
  });

  test('pages that ask at once share one reading, and each sees what is new', async () => {
    const [state, other] = await Promise.all([read(), read()]);
    expect(runs).toHaveBeenCalledTimes(1);
    expect(other).toEqual(state);
    // The one card was made by an earlier test in the first group. Its `runId` is what `sourceOf`
    // answers.
    expect(state).toMatchObject({
      activeRunId: 'new',
      board: { nodes: [{ runId: 'old' }] },
      runs: [{ id: 'new' }, { id: 'old' }],
      conversations: [{ id: 'b' }, { id: 'a' }],
    });
    live = { ...live, summary: 'Done' };
    const { revisions, runs: later } = await read(since(state));
    expect(later).toMatchObject([{ id: 'new', summary: 'Done' }, { id: 'old' }]);
    // Just the chat may have a new revision; the other three must be the same as before.
    expect(revisions).toEqual({ ...state.revisions, chat: revisions.chat });
  });

  test('what could not be read once is read again', async () => {
    // Fails the first reading only. The second `read` must find the runs, so a failure may not be
    // kept for those who ask later.
    runs.mockRejectedValueOnce(new Error('broken'));
    expect(await read()).toEqual({ error: 'broken' });
    expect(await read()).toMatchObject({ runs: [{ id: 'new' }, { id: 'old' }] });
  });

  test('a page is told of every change, and of new text alone where nothing else is new', async () => {
    // `host.url` ends in a slash, so the path has none in front.
    const [response] = (await once(get(`${host.url}api/chat/stream`), 'response')) as [
      IncomingMessage,
    ];
    const frames = events(response);
    // Gives the parsed data of a frame, or its raw text if it has none, as with ': ok'. Once the
    // stream has ended there is no value, and the result is ''.
    const next = async (): Promise<ChatEvent | string> => {
      const { value = '' } = await frames.next();
      const { data } = eventFrame(value);
      return data ? JSON.parse(data) : value;
    };
    const { directory } = host;
    expect(await next()).toBe(': ok');
    expect(await next()).toEqual({ type: 'run', directory, activeRunId: 'new', run: live });
    live = say(live, 'Hello 📄');
    // The message itself is new here, so the whole run comes. The longer text that follows only
    // extends it, and a delta is enough.
    changed('new');
    expect(await next()).toMatchObject({ type: 'run', run: live });
    live = say(live, 'Hello 📄, you');
    changed('new');
    // 'Hello 📄' has length 8: six for the word and the space, and two for the emoji, which takes
    // two UTF-16 units. A page that has these 8 appends ', you'. The summary is empty before and
    // after, hence 0 and ''.
    expect(await next()).toEqual({
      type: 'run-delta',
      directory,
      id: 'new',
      msgId: 'm',
      baseMsgLen: 8,
      baseSummaryLen: 0,
      msgAppend: ', you',
      summaryAppend: '',
    });
    named({ conversation: 'a', title: 'Greeting' });
    expect(await next()).toEqual({
      type: 'conversation-title',
      directory,
      conversation: 'a',
      title: 'Greeting',
    });
    host.studio.chatStreams.closeAll();
    expect(await next()).toBe('');
  });
});

function createRun(more: Pick<RunView, 'id' | 'status'>): RunView {
  return {
    conversation: 'a',
    createdAt: '2026-01-01',
    summary: '',
    messages: [],
    activities: [],
    timeline: [],
    ...more,
  };
}

/**
 * The id is 'm' each time, so a second call gives the same message another text and does not add a
 * second message.
 */
function say(run: RunView, text: string): RunView {
  return { ...run, messages: [{ id: 'm', text }] };
}
