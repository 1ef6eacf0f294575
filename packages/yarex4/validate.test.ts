/*
 * Hands documents built in code to `validateFormat` and expects either the same object back or a
 * failure with a given message. Small helpers wrap a body in the members that its document needs,
 * and a case then adds or overrides what it is about. Later tests turn to values that JSON cannot
 * keep, to a flood of faults, and to objects changed after they passed. The helpers embed the
 * shared constants without copying them, so no test may change those.
 */
import { describe, expect, test } from 'vitest';
import { freezeDeep } from './freeze.ts';
import { validateFormat } from './validate.ts';

const id = '0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b';
const revision = `git:sha1:${'a'.repeat(40)}`;
/**
 * On the edge twice: second 60 is a leap second, which `form` in date-time.ts admits, and the 28th
 * is the last day of February 2026.
 */
const time = '2026-02-28T23:59:60.123Z';
const current = { kind: 'record', id };
/**
 * One UUID serves as record and repository alike, since only its form matters here.
 */
const fixed = { ...current, repository: id, revision };
const file = { kind: 'file', digest: `sha256:${'b'.repeat(64)}`, size: 1 };

/**
 * Bodies below cite `a` and `b` although `refs` is empty, and still pass: this validation judges
 * the form of a document, not whether its keys lead anywhere.
 */
const record = (type: string, body: object, refs: object[] = []) => ({
  format: 'yarex.record/4.1',
  id,
  type,
  refs,
  body,
});
const card = (body: object) => record('card', { title: 't', content: '', ...body });
/**
 * `more` is spread last, so it can add a locator as well as replace the key `a`, as the case of
 * the over-long key does.
 */
const cites = (rel: string, target: object, more = {}) =>
  record('card', { title: 't', content: '' }, [{ key: 'a', rel, target, ...more }]);
const material = (body: object) => record('material', { title: 't', ...body });
const relation = (body: object) => record('relation', { from: 'a', to: 'b', ...body });
/**
 * `capture` and `state` are left out on purpose of the base: what else is required depends on
 * them, so each case sets both.
 */
const execution = (body: object) =>
  record('execution', {
    task: 'a',
    mode: 'trial',
    inputs: [],
    outputs: [],
    executor: { kind: 'program', name: 'p' },
    ...body,
  });
const observation = (body: object) => record('observation', { summary: 's', ...body });
/**
 * Without a `method` this is incomplete; the case supplies it.
 */
const assessment = (body: object) =>
  record('assessment', {
    subject: 'a',
    conclusion: 'supports',
    reasoning: 'r',
    evidence: ['b'],
    ...body,
  });
/**
 * Everything but the value stays the same, so `1.50` passing and `1.` failing comes down to the
 * digits.
 */
const measured = (value: string) => ({
  basis: 'observed',
  execution: 'a',
  outputs: ['b'],
  measurements: [{ name: 'loss', value }],
});
const canvas = (body: object) => ({
  format: 'yarex.canvas/4',
  id,
  title: '',
  objects: [],
  ...body,
});
const conversation = (body: object) => ({
  format: 'yarex.conversation/4.1',
  id: 'start',
  createdAt: time,
  ...body,
});
const turn = (body: object) => ({
  format: 'yarex.turn/4.1',
  id,
  conversation: 'start',
  createdAt: time,
  request: { role: 'user', text: '' },
  ...body,
});

describe('documents that fit their format', () => {
  test.each<[string, object]>([
    ['a manifest', { format: 'yarex.repository/4.1', id, name: 'n', own: [null] }],
    ['an untested hypothesis', card({ role: 'hypothesis', status: 'untested' })],
    ['a proven one', card({ role: 'hypothesis', status: 'proven', statusBasis: ['a'] })],
    ['an extension’s type', record('sylvent.summary', { free: true })],
    ['a fixed source', cites('source', fixed)],
    ['an input file', cites('input', { ...file, path: 'Yarex/a b.txt' })],
    ['an extension’s role', cites('sylvent.parent', current)],
    ['a statement by a user', material({ origin: { kind: 'user-statement', description: 'd' } })],
    ['a plain relation', relation({ kind: 'supports' })],
    [
      'a direct execution that runs',
      execution({ capture: 'direct', state: 'running', startedAt: time, inputFiles: [] }),
    ],
    ['a measurement', observation(measured('1.50'))],
    ['a placed record', canvas({ objects: [{ id, x: 0, y: -1.5 }], relations: [id] })],
    ['a conversation that was restored', conversation({ deletedAt: null })],
    ['a turn without an answer', turn({ response: null })],
  ])('%s', (_, document) => {
    // `toBe` demands the very object that was given, not a copy, so unknown members such as `own`
    // survive.
    expect(validateFormat(document)).toBe(document);
  });
});

describe('documents that do not', () => {
  test.each<[string, object]>([
    ['an unknown format', { ...card({}), format: 'yarex.record/5' }],
    ['a status without a basis', card({ role: 'hypothesis', status: 'supported' })],
    [
      'a status with an empty basis',
      card({ role: 'hypothesis', status: 'supported', statusBasis: [] }),
    ],
    ['a question with a status', card({ role: 'question', status: 'untested' })],
    ['a status without a role', card({ status: 'untested' })],
    ['a reported experiment as hypothesis', card({ role: 'hypothesis', reportedExperiment: true })],
    ['the same tag twice', card({ tags: ['a', 'b', 'a'] })],
    ['an extension without a namespace', card({ extensions: { parent: {} } })],
    ['a relation from a fixed record', cites('from', fixed)],
    ['a source that may change', cites('source', current)],
    ['a record as content', cites('content', current)],
    ['a repository without its revision', cites('mention', { ...current, repository: id })],
    ['a file of the record itself', cites('file', { ...file, path: 'yarex/manifest.json' })],
    ['a file that climbs out', cites('file', { ...file, path: 'a/../../b' })],
    [
      'a script as address',
      cites('file', { ...file, locations: [{ kind: 'url', url: 'javascript:alert(1)' }] }),
    ],
    ['an empty locator', cites('mention', current, { locator: {} })],
    ['an over-long key', cites('mention', current, { key: 'a'.repeat(65) })],
    ['a material without anything', material({})],
    [
      'a material of two kinds',
      material({ content: 'a', directory: { selection: 's', entries: [] } }),
    ],
    ['an unexplained relation of its own kind', relation({ kind: 'sylvent.x', meaning: '' })],
    [
      'a direct execution without its end',
      execution({ capture: 'direct', state: 'completed', startedAt: time, inputFiles: [] }),
    ],
    ['a reported one without inputs', execution({ capture: 'reported', state: 'completed' })],
    ['an observation of nothing', observation({ basis: 'observed' })],
    ['a measurement without digits', observation(measured('1.'))],
    ['criteria for an argument', assessment({ method: 'argument', criteria: [] })],
    ['half a place', canvas({ objects: [{ id, x: 0 }] })],
    ['a relation placed twice', canvas({ relations: [id, id] })],
    ['a day that never was', conversation({ createdAt: '2026-02-29T00:00:00Z' })],
    ['an answer without a state', turn({ response: {} })],
  ])('%s', (_, document) => {
    // The message is the same for every fault, so a row proves only that its document is refused.
    // Keep a row to one fault, or a second one would hide that a rule has stopped working.
    const expected = { code: 'E_FIELD', message: 'YAREX 字段不合法。' };
    expect(() => validateFormat(document)).toThrow(expect.objectContaining(expected));
  });

  test('the failure names every value that is wrong', () => {
    const errors = [
      { instancePath: '/body/title', keyword: 'minLength' },
      { instancePath: '/body/importance', keyword: 'maximum' },
      { instancePath: '/id', keyword: 'pattern' },
    ].map((error) => expect.objectContaining(error));
    // The faults lie in different places, so the validator must go on after the first.
    // `arrayContaining` leaves the order open and allows further errors.
    expect(() => validateFormat({ ...card({ title: '', importance: 6 }), id: 'x' })).toThrow(
      expect.objectContaining({ errors: expect.arrayContaining(errors) }),
    );
  });
});

test('a document with a hundred thousand faults is refused without delay', () => {
  // Each item lacks `key` and `rel`, and its empty target fits no form, so collecting every error
  // would multiply the work. No time is measured: a slow validator fails by the runner's time
  // limit.
  const refs = Array.from({ length: 100_000 }, () => ({ target: {} }));
  expect(() => validateFormat(record('card', {}, refs))).toThrow('YAREX 字段不合法。');
});

describe('values that JSON would drop or change', () => {
  const circular: unknown[] = [];
  // The circle runs through two objects: the array holds an object whose member is the array
  // again.
  circular.push({ circular });
  let deep: unknown = 1;
  // Puts 129 arrays around the number. The innermost array is visited with 128 around it and
  // passes; the number is visited with 129 and exceeds the limit.
  for (let depth = 0; depth < 129; depth++) deep = [deep];

  // Positions count in the text that `json` writes and lie just past the closing quote of the bad
  // string. For the name, the quotes stand at 4 and 11, after a brace, a line break and two
  // spaces, which gives 12.
  test.each([
    ['a missing value', { a: undefined }, '包含不可保存的 JSON 值。'],
    ['a hole in a list', new Array(1), '包含不可保存的 JSON 值。'],
    ['a big integer', [1n], '包含不可保存的 JSON 值。'],
    ['no number', [Number.NaN], '数值必须有限。'],
    ['a date', { at: new Date() }, '需要普通 JSON 对象。'],
    ['a circle', circular, 'JSON 不得含循环对象。'],
    ['endless nesting', deep, 'JSON 嵌套超过本实现的限制。'],
    ['half a character', { a: '\ud83d' }, 'JSON 无效，位置 17。'],
    ['half a character in a name', { '\ud83d': 1 }, 'JSON 无效，位置 12。'],
  ])('%s is refused', (_, value, message) => {
    expect(() => validateFormat(value)).toThrow(message);
  });

  test('one object in two places is no circle', () => {
    // An object leaves the list of those around it once its members are visited, so meeting it
    // again beside itself is fine; only an ancestor makes a circle.
    const shared = { a: 1 };
    validateFormat(record('sylvent.x', { one: shared, two: shared }));
  });
});

test('only a document that nobody can change is trusted the second time', () => {
  const open = card({ title: 'first' });
  validateFormat(open);
  // The same object passed a moment ago. A result remembered for it would let the empty body
  // through.
  open.body = {};
  expect(() => validateFormat(open)).toThrow('YAREX 字段不合法。');

  const closed = freezeDeep(card({ title: 'first' }));
  validateFormat(closed);
  // The target is the body, one level down, so this also fails if only the outer object is frozen.
  // `Object.assign` throws when it cannot write a member.
  expect(() => Object.assign(closed.body, { title: '' })).toThrow(TypeError);
});
