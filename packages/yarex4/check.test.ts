/*
 * Drives the repository check with a research held in memory that passes as it stands. Each table
 * row makes a change to a newly built research and names the dimension and the issue that must
 * follow. One shared test runs the rows of the three tables and requires that nothing else is
 * reported. Separate tests cover the untouched research, errors from loading together with a
 * missing default canvas, and the deep check.
 */
import { describe, expect, test } from 'vitest';
import {
  currentOf,
  fileOf,
  idOf,
  type MemoryResearch,
  recordOf,
  revisionOf,
  wholeResearch,
} from './check/fixture.ts';
import { checkRepository } from './check.ts';
import { canvasPath, recordPath } from './format.ts';
import type { Canvas, Dimension, Issue, YarexRecord } from './types.ts';

/**
 * The verdicts that the cases start from. Content is unknown because this check does not look for
 * the files; the deep check below turns it into a pass.
 */
const passed = {
  format: 'pass',
  structure: 'pass',
  history: 'pass',
  content: 'unknown',
  provenance: 'pass',
  signature: 'not-applicable',
};

// The comparison is exact, so a change to the fixture that adds a record, a reference or a cited
// revision has to be matched in these numbers.
test('a research done by the book passes', async () => {
  expect(await wholeResearch().check()).toEqual({
    format: 'yarex.check/4',
    context: { kind: 'worktree' },
    dimensions: passed,
    issues: [],
    counts: { records: 8, canvases: 0, references: 16 },
    localDependencies: [1, 2, 3, 4, 5].map(revisionOf),
  });
});

/** What becomes of a research that was whole, the dimension that suffers, and why. */
type Case = [
  name: string,
  change: (research: MemoryResearch) => void,
  dimension: Dimension,
  issue: Omit<Issue, 'severity'>,
];

/**
 * Without text or references this card causes no issue by itself, so a case that adds it reports
 * just the fault that the case brings along.
 */
const card = recordOf(9, 'card', { title: '卡片', content: '' });
const ofCard = { record: idOf(9), path: recordPath(idOf(9)) };
/**
 * A case that cites file 1 with size 11 keeps this digest, and one digest with two sizes is the
 * contradiction that the check has to report.
 */
const digest = fileOf(1).digest;

const records: Case[] = [
  [
    'breaks the format',
    (research) => research.put({ ...card, body: {} }),
    'format',
    { code: 'E_FIELD', message: 'YAREX 字段不合法。', ...ofCard },
  ],
  [
    'has a newer format',
    (research) => research.put({ ...card, format: 'yarex.record/5', refs: null as never }),
    'format',
    { code: 'U_FORMAT', message: '尚不支持的记录格式，保留原样。', ...ofCard },
  ],
  [
    'has a type of its own',
    (research) => research.put({ ...card, type: 'lab.protocol' }),
    'provenance',
    { code: 'U_EXTENSION', message: '尚未解释扩展类型：lab.protocol', ...ofCard },
  ],
  [
    'says more than the format knows',
    (research) => research.change(7, { extensions: { 'lab.mood': 'good' } }),
    'provenance',
    {
      code: 'U_EXTENSION',
      message: '记录含尚未解释的扩展，不能声称完整核验其科学含义。',
      record: idOf(7),
      path: recordPath(idOf(7)),
    },
  ],
  [
    'has two references with one key',
    (research) => {
      // An object cannot hold the key `a` twice, so the reference is made once through `recordOf`
      // and then listed twice by hand.
      const [reference] = recordOf(9, 'card', {}, { a: ['mention', currentOf(7)] }).refs;
      research.put({ ...card, refs: [reference, reference] } as YarexRecord);
    },
    'structure',
    { code: 'E_REF_KEY', message: '引用 key 重复：a', refKey: 'a', ...ofCard },
  ],
  [
    'points to nothing',
    (research) => research.put(recordOf(9, 'card', card.body, { a: ['mention', currentOf(10)] })),
    'structure',
    { code: 'E_REF_KEY', message: '当前引用的对象不存在。', refKey: 'a', ...ofCard },
  ],
  [
    'names a card as its source',
    (research) => research.put(recordOf(9, 'card', card.body, { a: ['source', research.cite(2)] })),
    'structure',
    { code: 'E_REF_TYPE', message: '引用 source 的对象类型不符。', refKey: 'a', ...ofCard },
  ],
  [
    'links to a reference that it lacks',
    (research) => research.put(recordOf(9, 'card', { title: '卡片', content: '[a](yarex:ref/a)' })),
    'structure',
    { code: 'E_REF_KEY', message: '正文链接没有对应引用：a', refKey: 'a', ...ofCard },
  ],
  [
    'gives a file another size than others do',
    (research) => {
      // The research already cites file 1 with its usual size. The issue is expected at record 9,
      // which brings the second size, and not at the record that cited the file before.
      const file = fileOf(1, { size: 11 });
      research.put(recordOf(9, 'card', card.body, { a: ['mention', file] }));
    },
    'content',
    {
      code: 'E_CONTENT_MISMATCH',
      message: '相同摘要声明了不同大小。',
      refKey: 'a',
      digest,
      ...ofCard,
    },
  ],
];

/** The question and the claim that raises it, on a canvas. */
function show(research: MemoryResearch, change: Partial<Canvas>): void {
  // These are the two ends of relation 8, so the canvas is whole until `change` replaces one of
  // its fields.
  const objects = [{ id: idOf(2) }, { id: idOf(7) }];
  const canvas = { format: 'yarex.canvas/4.1', id: idOf(20), title: '', objects };
  research.canvases.set(idOf(20), { ...canvas, relations: [idOf(8)], ...change });
}

const onCanvas = { path: canvasPath(idOf(20)) };
/**
 * A canvas is judged up to its first fault: repeated objects, then objects that are no cards, then
 * relations. So a row that replaces the objects still expects one issue, even where relation 8 has
 * lost an end as well: showing record 2 twice reports the repetition and not the missing record 7.
 */
const canvases: Case[] = [
  [
    'shows a card twice',
    (research) => show(research, { objects: [{ id: idOf(2) }, { id: idOf(2) }] }),
    'structure',
    { code: 'E_ID_MISMATCH', message: '画布对象重复。', ...onCanvas },
  ],
  [
    'shows a relation as a card',
    (research) => show(research, { objects: [{ id: idOf(8) }] }),
    'structure',
    { code: 'E_REF_TYPE', message: '画布节点不是存在的普通对象。', ...onCanvas },
  ],
  [
    'shows a card as a relation',
    (research) => show(research, { relations: [idOf(2)] }),
    'structure',
    { code: 'E_REF_TYPE', message: '画布引用的关系不存在。', ...onCanvas },
  ],
  [
    'shows a relation without one of its ends',
    (research) => show(research, { objects: [{ id: idOf(2) }] }),
    'structure',
    { code: 'E_REF_TYPE', message: '画布关系的端点没有列入对象成员。', ...onCanvas },
  ],
  [
    'breaks the format',
    (research) => show(research, { title: 1 as never }),
    'structure',
    { code: 'E_FIELD', message: 'YAREX 字段不合法。', ...onCanvas },
  ],
  [
    'has a newer format',
    (research) => show(research, { format: 'yarex.canvas/5' }),
    'format',
    { code: 'U_FORMAT', message: '尚不支持的画布格式，保留原样。', ...onCanvas },
  ],
];

const createdAt = '2026-01-01T10:00:00Z';
const meta = { format: 'yarex.conversation/4.1', id: 'start', createdAt };
const turn = {
  format: 'yarex.turn/4.1',
  id: idOf(30),
  conversation: 'start',
  createdAt,
  request: { role: 'user', text: '你好' } as const,
};
/**
 * File 1 with a second size again, in a form that fits both the conversation and a turn.
 */
const refs = [{ key: 'a', rel: 'mention', target: fileOf(1, { size: 11 }) }];

/**
 * The turn is filed under its own id and the conversation under `start`, whatever `change` says. A
 * changed `conversation` field therefore contradicts the place where the turn lies, which is what
 * one of the cases needs.
 */
function talk(research: MemoryResearch, change: { meta?: object; turn?: object }): void {
  const turns = new Map([[turn.id, { ...turn, ...change.turn }]]);
  research.conversations.set('start', { meta: { ...meta, ...change.meta }, turns });
}

const conversations: Case[] = [
  [
    'gives a file another size',
    (research) => talk(research, { meta: { refs } }),
    'content',
    {
      code: 'E_CONTENT_MISMATCH',
      message: '对话引用的相同摘要声明了不同大小。',
      conversation: 'start',
      digest,
    },
  ],
  [
    'has a turn that gives a file another size',
    (research) => talk(research, { turn: { refs } }),
    'content',
    {
      code: 'E_CONTENT_MISMATCH',
      message: '轮次引用的相同摘要声明了不同大小。',
      conversation: 'start',
      turn: turn.id,
      digest,
    },
  ],
  [
    'has a turn of another conversation',
    (research) => talk(research, { turn: { conversation: idOf(31) } }),
    'format',
    {
      code: 'E_ID_MISMATCH',
      message: '对话轮次归属与所在目录不符。',
      conversation: 'start',
      turn: turn.id,
      path: `yarex/conversations/start/turns/${turn.id}.json`,
    },
  ],
  [
    'breaks the format',
    (research) => talk(research, { meta: { createdAt: '昨天' } }),
    'format',
    {
      code: 'E_FIELD',
      message: 'YAREX 字段不合法。',
      conversation: 'start',
      path: 'yarex/conversations/start/conversation.json',
    },
  ],
];

describe.each([
  ['a record', records],
  ['a canvas', canvases],
  ['a conversation', conversations],
])('%s', (_, cases) => {
  test.each(cases)('that %s', async (_, change, dimension, issue) => {
    // Built anew for each row, since `change` alters the research in place and would otherwise
    // spoil the rows after it.
    const research = wholeResearch();
    change(research);
    const { dimensions, issues } = await research.check();
    // The prefix of the code settles both severity and verdict, so the rows need not repeat them:
    // `E_REF_KEY` expects an error and a failed dimension, `U_FORMAT` an info and an unknown one.
    const severity = issue.code.startsWith('E_') ? 'error' : 'info';
    const verdict = severity === 'error' ? 'fail' : 'unknown';
    // The whole list is compared, so a second issue that follows from the same change fails the
    // case too.
    expect(issues).toEqual([{ ...issue, severity }]);
    expect(dimensions).toEqual({ ...passed, [dimension]: verdict });
  });
});

test('what went wrong while loading comes first, and a default canvas has to exist', async () => {
  const research = wholeResearch();
  // Stands for a file that could not be read as JSON; the check receives such issues in the
  // context and has to pass them on.
  const loading = { code: 'E_JSON', severity: 'error', message: '', path: '' } as const;
  // The research has no canvases, so this id leads nowhere.
  const manifest = { ...research.context().manifest, defaultCanvas: idOf(20) };
  // A context with a revision is reported as a commit, where the untouched research was reported
  // as a working tree.
  const context = research.context({ issues: [loading], manifest, revision: revisionOf(5) });
  const report = await checkRepository(research, context, { deep: false });
  expect(report.context).toEqual({ kind: 'commit', revision: revisionOf(5) });
  // The loading error fails the format and the missing canvas fails the structure. Content stays
  // unknown because `deep` is false.
  expect(report.dimensions).toEqual({ ...passed, format: 'fail', structure: 'fail' });
  const missing = { code: 'E_REF_KEY', severity: 'error', message: '默认画布不存在。' };
  expect(report.issues).toEqual([loading, missing]);
});

test('a deep check looks for every file, once', async () => {
  const research = wholeResearch();
  // An empty options object leads to a deep check, unlike the call without an argument above,
  // which left content unknown.
  expect((await research.check({})).dimensions).toEqual({ ...passed, content: 'pass' });
  // The same research is checked a second time, so the state of the files has to be read again and
  // not remembered from the first check.
  research.files.set(fileOf(1).digest, 'absent').set(fileOf(2).digest, 'corrupt');
  const { dimensions, issues } = await research.check({});
  // The absent file alone is no error, as its `U_` code shows; the corrupt one is, and the worse
  // verdict decides the dimension.
  expect(dimensions).toEqual({ ...passed, content: 'fail' });
  expect(issues.map(({ code, record, digest }) => ({ code, record, digest }))).toEqual([
    { code: 'U_CONTENT_ABSENT', record: idOf(1), digest: fileOf(1).digest },
    { code: 'E_CONTENT_MISMATCH', record: idOf(4), digest: fileOf(2).digest },
  ]);
});
