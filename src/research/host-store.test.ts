/*
 * Runs a `YarexHostStore` on projects that the fixture creates, and checks both the records it
 * gives back and the files and commits it leaves in the project. `createStore` returns a fresh
 * project with its store and a `reopen` that builds a second store on the same project, so what
 * that one reads cannot come from the first store's memory. Inputs come mostly from `say` and
 * `answer`; a message has to be written before its answer, for the answer cites the id that
 * `write` returned.
 */
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import type { TranscriptView } from '#rules/presentation/transcript-view';
import type { YarexRepository } from '#yarex4/repository';
import { Project } from '#yarex4/repository/fixture';
import { YarexObjects } from './files/file-index.ts';
import {
  type HostRecordInput,
  type StoreOptions,
  type TranscriptTools,
  YarexHostStore,
} from './host-store.ts';

const human = { kind: 'human', name: '林' } as const;
const agent = { kind: 'agent', name: 'codex', model: 'm', for: '林' } as const;

/** The conversations of a project, as they are after it was opened. */
async function openStore(core: YarexRepository, options?: Partial<StoreOptions>) {
  // What the store could ask of the research is not to be had here: `record` rejects with the id
  // that was asked for, and `graph` is null behind a cast, so that using a property of it throws.
  const owner = {
    record: (id: string) => Promise.reject(new Error(`没有：${id}`)),
    graph: null as never,
    follow: () => {},
  };
  // The options come last in the object, so a test can replace a default as well as add to them,
  // as the one with its own `transcripts` does.
  const store = new YarexHostStore({ core, objects: new YarexObjects(core), owner, ...options });
  await store.initialize();
  // The context is taken after `initialize` has finished, and the store is handed out once its
  // conversations are loaded from it; a test can therefore read at once.
  store.reloadConversations(await core.context());
  return store;
}

async function createStore(options?: Partial<StoreOptions>) {
  const project = await Project.create();
  const store = await openStore(await project.init(), options);
  // A function and not a store, so that the project is opened when the test calls it, after its
  // writes. Each call opens the project again and makes another store with the same options.
  const reopen = async () => openStore(await project.open(), options);
  const file = (name: string) => readFile(join(project.directory, name), 'utf8');
  return { project, store, reopen, file };
}

/**
 * A message with a fixed time, so that whole records can be compared. `body` is spread last and
 * can replace a default field or add one, such as `temporary`.
 */
const say = (text: string, body: object = {}): HostRecordInput => ({
  type: 'sylvent.message',
  author: human,
  time: '2026-01-01T00:00:00.000Z',
  body: { role: 'user', text, conversation: 'start', operation: null, focus: [], ...body },
});

/**
 * A turn is tied to its message by the `sylvent.request` citation alone. It carries no `time` of
 * its own: the first test reads it back with that of `finishedAt`.
 */
const answer = (message: string, body: object = {}): HostRecordInput => ({
  type: 'sylvent.turn',
  author: agent,
  cites: [{ as: 'sylvent.request', record: message }],
  body: { status: 'completed', reply: '好', finishedAt: '2026-01-01T00:01:00.000Z', ...body },
});

test('a message and its answer are read as they were written, also by the next program', async () => {
  const { store, reopen } = await createStore();
  const written: string[] = [];
  store.onLocalWrite = (id) => written.push(id);
  // `effort: null` and `temporary: false` are missing from the body expected below, while `model`
  // stays: a setting that says nothing is not kept. The empty `error` of the turn goes the same
  // way.
  const message = await store.write(
    say('问题 1', { model: 'a/b', effort: null, temporary: false }),
  );
  const turn = await store.write(answer(message, { usage: { input_tokens: 1 }, error: '' }));
  expect(written).toEqual([message, turn]);
  // The same expectations hold for the store that wrote the records and for one that had to load
  // them, so the two ways of reading cannot drift apart.
  for (const reader of [store, await reopen()]) {
    expect(await reader.read(message)).toEqual({
      id: message,
      type: 'sylvent.message',
      author: human,
      time: '2026-01-01T00:00:00.000Z',
      cites: [],
      body: {
        role: 'user',
        text: '问题 1',
        conversation: 'start',
        operation: null,
        focus: [],
        model: 'a/b',
      },
    });
    expect(await reader.read(turn)).toEqual({
      id: turn,
      type: 'sylvent.turn',
      author: agent,
      time: '2026-01-01T00:01:00.000Z',
      cites: [{ as: 'sylvent.request', record: message }],
      body: {
        status: 'completed',
        reply: '好',
        finishedAt: '2026-01-01T00:01:00.000Z',
        usage: { input_tokens: 1 },
        timeline: { messages: [], timeline: [], tools: [], reasoning: [] },
      },
    });
    expect(reader.local.citedBy(message)).toEqual([turn]);
    expect(reader.messages().map(({ body }) => body.text)).toEqual(['问题 1']);
  }
});

test('what was said stays, also when somebody says it again', async () => {
  const { store } = await createStore();
  const message = await store.write(say('问题'));
  const turn = await store.write(answer(message));
  expect(await store.write({ ...say('别的'), id: message })).toBe(message);
  // No id is given here, yet the id of the first turn comes back: a message has one turn, found
  // through the citation, and a later `failed` does not replace the completed answer.
  expect(await store.write(answer(message, { status: 'failed', reply: '' }))).toBe(turn);
  const [said, answered] = [await store.read(message), await store.read(turn)];
  expect([said.body.text, answered.body.reply]).toEqual(['问题', '好']);
});

test('texts that are too long for their documents lie beside the user’s files, and read back whole', async () => {
  const { store, reopen, file } = await createStore();
  // The emoji takes two UTF-16 units, at indexes 15,999 and 16,000, so a cut after 16,000 units
  // would split it. The list of messages below is expected to end before it, with 15,999 letters.
  // In UTF-8 the whole text has 15,999 + 4 + 600,000 = 616,003 bytes.
  const long = `${'x'.repeat(15_999)}😀${'很'.repeat(200_000)}`;
  const message = await store.write(say(long));
  // The added `!` makes the reply differ from the request, so that mixing up the two files would
  // show. Both are named after the first 12 characters of the message's id, also the reply.
  const turn = await store.write(answer(message, { reply: `${long}!` }));
  const name = `uploads/.internal/messages/${message.slice(0, 12)}`;
  expect([await file(`${name}-request.md`), await file(`${name}-reply.md`)]).toEqual([
    long,
    `${long}!`,
  ]);
  const reader = await reopen();
  expect(reader.messages()[0]?.body.text).toBe('x'.repeat(15_999));
  const read = async (id: string) => (await reader.read(id)).body;
  expect([(await read(message)).text, (await read(turn)).reply]).toEqual([long, `${long}!`]);
});

test('what is temporary stays on this machine, readable by its user only', async () => {
  const { project, store, reopen } = await createStore();
  const long = 'x'.repeat(600_000);
  const message = await store.write(say(long, { temporary: true }));
  const chart = { id: 'c', spec: { title: 'Loss' }, figure: { data: [1] }, script: 'plot()' };
  const turn = await store.write(answer(message, { reply: long, charts: [chart] }));
  const folder = join(project.directory, '.sylvent/ephemeral-conversations');
  const [name = ''] = await readdir(folder);
  // The mask drops the bits for the kind of file and leaves the permissions: reading and writing
  // for the owner, nothing for others.
  expect((await stat(join(folder, name))).mode & 0o777).toBe(0o600);
  // An empty status means that git sees nothing new or changed, and the empty log below that no
  // commit touched the conversations: what is temporary must reach neither.
  expect(await project.type('status', '--porcelain')).toBe('');
  expect(await project.type('log', '--format=%s', '--', 'yarex/conversations')).toBe('');
  // Neither file holds complete JSON. Opening has to get past both and still find the message and
  // the turn beside them.
  await writeFile(join(folder, 'damaged.json'), '{');
  await writeFile(join(folder, 'abc.json'), '{');
  const reader = await reopen();
  expect((await reader.read(message)).body).toMatchObject({ text: long, temporary: true });
  expect((await reader.read(turn)).body).toMatchObject({ reply: long, charts: [chart] });
});

test('charts get folders that their titles name, and keep them', async () => {
  const { store, file } = await createStore();
  // The data is stored first because the chart's source refers to it by hash; `byteSize: 3` is the
  // length of `a,b`.
  const { sha256 } = await store.zones.local.objects.put(Buffer.from('a,b'));
  const source = { kind: 'upload', path: 'uploads/数据 data.CSV', object: sha256, byteSize: 3 };
  const chart = (id: string, script: string) => ({
    id,
    spec: { type: 'plotly', title: 'Training loss' },
    figure: { data: [{ y: [1, null] }] },
    script,
  });
  // Both charts have the same title, so the first gets `charts/training-loss` and the second
  // `charts/training-loss-2`. The name of the data file is made plain too: `数据 data.CSV` becomes
  // `data.csv`.
  const charts = [{ ...chart('a', 'one'), source }, chart('b', 'two')];
  const read = async (id: string) => (await store.read(id)).body.charts;
  const first = await store.write(answer(await store.write(say('1')), { charts }));
  expect(await read(first)).toEqual([
    {
      ...charts[0],
      version: 2,
      source: { ...source, workspacePath: 'charts/training-loss/data.csv' },
    },
    { ...charts[1], version: 2 },
  ]);
  expect(await file('charts/training-loss-2/plot.py')).toBe('two');
  // A later turn brings a chart with the id `a` again. It goes to the folder that `a` already has,
  // not to a third one, and its script gets a number: `plot-2.py`.
  const again = await store.write(
    answer(await store.write(say('2')), { charts: [chart('a', 'new')] }),
  );
  expect(await read(again)).toMatchObject([{ script: 'new' }]);
  expect(await file('charts/training-loss/plot-2.py')).toBe('new');
});

test('of very many changed files a turn names the first, and a file all of them', async () => {
  const { store, file } = await createStore();
  // With 201 files the turn keeps the first 100, in their order, and the JSON file named after the
  // message lists all 201.
  const files = Array.from({ length: 201 }, (_, index) => ({
    path: `data/${index}.csv`,
    object: 'a'.repeat(64),
    byteSize: index,
    change: 'add',
  }));
  const message = await store.write(say('?'));
  const { body } = await store.read(await store.write(answer(message, { files })));
  expect(body.files).toEqual(files.slice(0, 100));
  const list = await file(`uploads/.internal/history/${message.slice(0, 12)}-files.json`);
  expect(JSON.parse(list)).toHaveLength(201);
});

test('an imported conversation brings its copy and its messages along', async () => {
  const { store, reopen, file } = await createStore();
  const put = (text: string) => store.zones.local.objects.put(Buffer.from(text));
  const imported = { id: 'external:codex:1', copy: await put('# 1'), transcript: await put('[]') };
  const id = await store.write({
    type: 'sylvent.conversation-break',
    author: human,
    body: { imported, fork: { from: 'start', at: 'now' } },
  });
  const name = `uploads/.internal/imported/${id.slice(0, 12)}`;
  const paths = { copyPath: `${name}.md`, transcriptPath: `${name}-messages.json` };
  const reader = await reopen();
  expect(await reader.read(id)).toMatchObject({
    author: human,
    body: { fork: { from: 'start' }, imported: { ...imported, ...paths } },
  });
  expect([await file(paths.copyPath), await file(paths.transcriptPath)]).toEqual(['# 1', '[]']);
  // The copy was put in through the local zone, yet after reopening the research zone counts it
  // among its own objects.
  expect(reader.zones.research.objects.own()).toContain(imported.copy.sha256);
});

test('records written at the same time all arrive', async () => {
  const { store } = await createStore();
  const message = await store.write(say('?'));
  const title = { conversation: 'start', title: ' 新的标题 ', provisional: true };
  const works = Array.from({ length: 3 }, (_, sequence) => ({ taskId: message, sequence }));
  // All five writes start before one is awaited; only the message came earlier, as the answer
  // needs it. `Promise.all` returns the ids in the order of the calls, so the records can be
  // compared by place, whichever write ended first.
  const ids = await Promise.all([
    store.write(answer(message)),
    store.write({ type: 'sylvent.conversation-title', body: title }),
    ...works.map((body) => store.write({ type: 'sylvent.paper-work', body })),
  ]);
  const records = await Promise.all(ids.map((id) => store.read(id)));
  expect(records.map(({ body }) => body)).toMatchObject([
    { reply: '好' },
    { title: '新的标题', provisional: true },
    ...works,
  ]);
});

test('a commit that somebody makes in a terminal meanwhile costs no turn', async () => {
  const { project, store } = await createStore();
  // Only the first save fails, after a real commit has moved HEAD; later calls reach the actual
  // method. The write must then succeed, and leave one request file rather than one for each try.
  vi.spyOn(store.core, 'saveConversationData').mockImplementationOnce(async () => {
    await project.type('commit', '-q', '--allow-empty', '-m', 'mine');
    throw new Error('HEAD has moved');
  });
  const message = await store.write(say('x'.repeat(600_000)));
  const names = Object.keys(await project.files()).filter((name) => name.startsWith('uploads/'));
  expect(names).toEqual([`uploads/.internal/messages/${message.slice(0, 12)}-request.md`]);
  expect(store.has(message)).toBe(true);
});

describe('a generated title', () => {
  test.each([
    ['names a conversation without one', {}, undefined],
    ['leaves the name of a card', { title: '卡片', cardId: crypto.randomUUID() }, '卡片'],
  ])('%s', async (_, body, title) => {
    const { store } = await createStore();
    const type = 'sylvent.conversation-break';
    const conversation = await store.write({ type, author: human, body });
    // The generated title is a record of its own that points to the conversation. The
    // conversation's own `title` is therefore the same afterwards: undefined in the first case,
    // the card's in the second.
    const named = { conversation, title: '自动' };
    const id = await store.write({ type: 'sylvent.conversation-title', body: named });
    expect((await store.read(id)).body).toEqual(named);
    expect((await store.read(conversation)).body.title).toBe(title);
  });
});

test('what is no record of a conversation, or answers no message, is refused', async () => {
  const { store } = await createStore();
  const id = 'a'.repeat(64);
  const records: HostRecordInput[] = [
    { type: 'card' },
    { type: 'execution-end' },
    { type: 'sylvent.note' },
    { type: 'sylvent.turn' },
    answer(id),
  ];
  // Each refusal becomes its message, so that all can be compared at once. A record that was
  // accepted would give its id instead and fail the comparison.
  const refusals = records.map((record) => store.write(record).catch(({ message }) => message));
  expect(await Promise.all(refusals)).toEqual([
    'YAREX 4.1 共享内容只能通过原生数据层写入。',
    'YAREX 4.1 共享内容只能通过原生数据层写入。',
    '不支持的对话记录类型：sylvent.note',
    '轮次缺少关联的请求消息编号。',
    `找不到待收尾的请求消息：${id}`,
  ]);
});

test('half a character does not keep a turn from being stored', async () => {
  const { store } = await createStore();
  // Slicing off one unit leaves the second half of the emoji, which UTF-8 cannot express. Below, a
  // first half ends the reply and a second half begins a warning; each is read back as U+FFFD,
  // also inside the list.
  const message = await store.write(say('😀'.slice(1)));
  const turn = await store.write(answer(message, { reply: '好\ud83d', warnings: ['\ude00!'] }));
  expect((await store.read(turn)).body).toMatchObject({ reply: '好\ufffd', warnings: ['\ufffd!'] });
});

test('however much was said and done, the project can be opened again', async () => {
  const { store, reopen } = await createStore();
  const message = await store.write(say('?'));
  // Each character takes three bytes in UTF-8, so a text has 36,000 bytes and the 600 messages
  // about 21.6 MB. Each request below repeats the text 100 times, about 3.6 MB.
  const long = '长'.repeat(12_000);
  const messages = Array.from({ length: 600 }, (_, id) => ({ id, text: long }));
  const timeline = messages.map(({ id }) => ({ type: 'message', id }));
  const turn = await store.write(answer(message, { timeline: { messages, timeline } }));
  for (const sequence of [1, 2, 3]) {
    const body = { taskId: message, sequence, request: long.repeat(100) };
    await store.write({ type: 'sylvent.paper-work', body });
  }
  const reader = await reopen();
  expect((await reader.core.context()).issues).toEqual([]);
  const kept = (await reader.read(turn)).body.timeline as { timeline: unknown[] };
  expect(kept.timeline.length).toBeGreaterThan(200);
  // Of the 600 entries more than 200 must remain, the last among them: what is cut is not the end.
  // Of the three paper works two are left after reopening.
  expect(kept.timeline.at(-1)).toEqual(timeline.at(-1));
  expect(reader.local.ofType('sylvent.paper-work')).toHaveLength(2);
});

test('without a transcript of its own a turn gets that of the logs, other agents’ work included', async () => {
  // The text of a view names the log it was made from, so the expected timeline shows which tool
  // read which log: `own child` comes from `subagentView`, `child` from `readTranscript`.
  const said = (id: string): TranscriptView => ({
    messages: [{ id, text: id }],
    activities: [],
    timeline: [{ type: 'message', id }],
  });
  const transcripts: TranscriptTools = {
    readTranscript: async (log) => said(`${log}`),
    subagentView: async (log) => said(`own ${log}`),
    withMessagePhases: (view, phases) => Object.assign(view, { reasoning: [phases] }),
    withSubagents: (view, subagents) => Object.assign(view, { subagents }),
    deterministicScholarCodename: (thread, used) => `${thread}-${[...used].join()}`,
  };
  const { store } = await createStore({ transcripts });
  const keep = async (text: string) =>
    (await store.zones.local.objects.put(Buffer.from(text))).sha256;
  // Nothing was stored under the hash `gone`. The run that names it still appears among the
  // subagents, but without a `view`.
  const [log, child, gone] = [await keep('main'), await keep('child'), 'f'.repeat(64)];
  const turn = await store.write(
    answer(await store.write(say('?')), {
      log,
      messagePhases: 'phases',
      subagents: [{ thread: 'a', path: '/a', at: 0, codename: 'Curie', log: child }],
      manuscriptRuns: [{ thread: 'b', log: child, status: 'failed' }, { log }],
      chartRuns: [{ thread: 'c', log: gone }],
    }),
  );
  // Codenames show the order of the work: `b` is named when `curie` is taken, `c` when `curie` and
  // `b-curie` are, so manuscript runs come before chart runs. The run without a thread is left
  // out, and one without a status counts as completed.
  expect((await store.read(turn)).body.timeline).toEqual({
    messages: said('main').messages,
    timeline: said('main').timeline,
    tools: [],
    reasoning: ['phases'],
    subagents: [
      { thread: 'a', path: '/a', at: 0, codename: 'Curie', log: child, view: said('own child') },
      {
        thread: 'b',
        kind: 'manuscript',
        at: 1,
        codename: 'b-curie',
        log: child,
        status: 'failed',
        view: said('child'),
      },
      {
        thread: 'c',
        kind: 'chart',
        at: 1,
        codename: 'c-curie,b-curie',
        log: gone,
        status: 'completed',
      },
    ],
  });
});
