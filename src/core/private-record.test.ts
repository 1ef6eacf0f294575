/*
 * Runs validateRecord and encodeRecord on variants of one valid message: a case spreads its few
 * changed fields over it, so whatever happens is owed to those fields. Accepted variants must come
 * back as the object that went in, and refused ones must fail with the exact text of the first
 * rule they break. The last group pins down the encoded bytes, their field order and their
 * greatest length.
 */
import { describe, expect, test } from 'vitest';
import {
  encodeRecord,
  type PrivateRecord,
  recordLimitBytes,
  validateRecord,
} from './private-record.ts';

/**
 * Has the shape of a SHA-256 in hex, so it can serve as a record, an object, a task or a run.
 */
const hash = 'a'.repeat(64);
/**
 * The order of the keys counts: the test of the bytes serialises this literal and expects
 * encodeRecord to give the same text.
 */
const message = {
  format: 'qel.record/3',
  type: 'sylvent.message',
  author: { kind: 'human', name: 'User' },
  time: '2026-01-02T03:04:05.000Z',
  replaces: [],
  cites: [],
  body: { role: 'user', text: '' },
} satisfies PrivateRecord;
const cite = { as: 'evidence', record: hash };
/**
 * Sequence 1 is the lowest that passes; the refused case below differs from this body in its 0
 * alone.
 */
const paperWork = {
  taskId: hash,
  runId: hash,
  sequence: 1,
  status: 'working',
  materialIds: [],
  failures: [],
};

describe('a record is accepted', () => {
  test.each<[string, object]>([
    ['as a message without text', {}],
    ['of an agent whose model nobody knows', agent({ model: 'unknown' })],
    ['of an unknown type, whatever it says', { type: 'my-tool.note-2', body: { a: [1] } }],
    ['as paper work', { type: 'sylvent.paper-work', body: paperWork }],
    ['citing bytes under a role of an extension', { cites: [{ as: 'sylvent.log', object: hash }] }],
    ['citing a spot', citing({ page: 1, path: 'a/b 1.txt', quote: '中', 'my.key': 3 })],
  ])('%s', (_, changes) => {
    const record = { ...message, ...changes };
    // Compares identity, not content: a validator that returned an equal copy would fail here.
    expect(validateRecord(record)).toBe(record);
  });
});

const badType = '不认识的类型：';
const badAuthor = '作者需要写明是人还是 Agent 与名称；Agent 写明模型，不知道时写 unknown。';
const badCite = '每条引用需要指向一条记录或一份字节，并说明身份。';

describe('a record is refused', () => {
  test.each<[string, unknown, string]>([
    ['that is a list', [], '需要是对象。'],
    ['of another format', { format: 'qel.record/2' }, '格式需要是 qel.record/3。'],
    ['of an unknown type without a namespace', { type: 'note' }, `${badType}note`],
    ['without a type', { type: undefined }, `${badType}undefined`],
    ['of an agent without a model', agent({}), badAuthor],
    ['of nobody', { author: { kind: 'human', name: ' ' } }, badAuthor],
    ['without a date', { time: 'yesterday' }, '时间无效。'],
    ['that replaces one record twice', { replaces: [hash, hash] }, '取代的记录号无效。'],
    ['citing nothing', { cites: [{ as: 'evidence' }] }, badCite],
    ['citing a record and bytes at once', { cites: [{ ...cite, object: hash }] }, badCite],
    ['citing under an unknown role', { cites: [{ ...cite, as: 'proof' }] }, badCite],
    ['citing at a very long place', { cites: [{ ...cite, at: 'a'.repeat(501) }] }, badCite],
    ['with an empty locator', citing({}), badCite],
    ['with a page 0', citing({ page: 0 }), badCite],
    ['with a path that leads out', citing({ path: 'a/../../b' }), badCite],
    ['with a path of another system', citing({ path: 'a\\b' }), badCite],
    ['with an unknown spot', citing({ constructor: 'a' }), badCite],
    ['without a body', { body: null }, '正文需要是对象。'],
    [
      'that says too little for its type',
      { type: 'sylvent.paper-work', body: { ...paperWork, sequence: 0 } },
      'sylvent.paper-work 的内容不完整。',
    ],
  ])('%s', (_, changes, reason) => {
    // An empty list spread over the message would leave a valid record, so a list is handed over
    // as it is.
    const record = Array.isArray(changes) ? changes : { ...message, ...(changes as object) };
    // An Error as the expected value has its whole message compared, while a string would pass as
    // a mere part of it.
    expect(() => validateRecord(record)).toThrow(new Error(`记录无效：${reason}`));
  });
});

describe('the bytes of a record', () => {
  test('hold its seven fields in their order and nothing else', () => {
    const { format, ...rest } = message;
    const shuffled = { extra: 1, ...rest, format };
    // The extra key is dropped and `format` moves back to the front. The text is indented by two
    // spaces and ends with a newline, both of which count towards the hash.
    expect(encodeRecord(shuffled).toString()).toBe(`${JSON.stringify(message, null, 2)}\n`);
  });

  test('are at most 1 MiB', () => {
    const withText = (text: string) => encodeRecord({ ...message, body: { text } });
    // What an empty text leaves of the limit. Each `a` takes one byte in JSON, so this many fill
    // the record to exactly 1,048,576 bytes and one more is refused.
    const room = recordLimitBytes - withText('').length;
    expect(withText('a'.repeat(room))).toHaveLength(recordLimitBytes);
    expect(() => withText('a'.repeat(room + 1))).toThrow(
      '记录无效：超过 1 MiB，长内容请存为字节再引用。',
    );
  });
});

function agent(details: object) {
  return { author: { kind: 'agent', name: 'Sylvent', ...details } };
}

/**
 * The citation around the locator stays valid, so a refusal can only come from the locator.
 */
function citing(locator: object) {
  return { cites: [{ ...cite, locator }] };
}
