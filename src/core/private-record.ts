import { isObject } from '#base/is-object';
import { json } from '#yarex4/format';
import { type Citation, isCitation } from './citation.ts';
import { isAbsentOr, isHash, isText, namespaced } from './record-values.ts';

export const recordFormat = 'qel.record/3';
export const recordLimitBytes = 1024 * 1024;

export interface PrivateRecord {
  readonly format: typeof recordFormat;
  /** A namespaced name; for those in `bodyRules` the body is checked as well. */
  readonly type: string;
  readonly author: RecordAuthor;
  readonly time: string;
  /** The ids of the records that this one supersedes. */
  readonly replaces: readonly string[];
  readonly cites: readonly Citation[];
  readonly body: Readonly<Record<string, unknown>>;
}

export interface RecordAuthor {
  readonly kind: 'human' | 'agent';
  readonly name: string;
  /** An agent always has one: `unknown` when nobody knows. */
  readonly model?: string;
  /** On whose behalf. */
  readonly for?: string;
  readonly key?: string;
}

/** Returns the record that it was given, or throws the first thing that is wrong with it. */
export function validateRecord(record: unknown): PrivateRecord {
  assertRecord(isObject(record), '需要是对象。');
  const { format, type, author, time, replaces, cites, body } = record;
  assertRecord(format === recordFormat, `格式需要是 ${recordFormat}。`);
  assertRecord(namespaced(type), `不认识的类型：${type}`);
  assertRecord(
    isAuthor(author),
    '作者需要写明是人还是 Agent 与名称；Agent 写明模型，不知道时写 unknown。',
  );
  assertRecord(typeof time === 'string' && !Number.isNaN(Date.parse(time)), '时间无效。');
  assertRecord(
    Array.isArray(replaces) && replaces.every(isHash) && new Set(replaces).size === replaces.length,
    '取代的记录号无效。',
  );
  assertRecord(
    Array.isArray(cites) && cites.every(isCitation),
    '每条引用需要指向一条记录或一份字节，并说明身份。',
  );
  assertRecord(isObject(body), '正文需要是对象。');
  assertRecord(bodyRules.get(type)?.(body) ?? true, `${type} 的内容不完整。`);
  return record as unknown as PrivateRecord;
}

/** The bytes that are stored and whose hash is the record's id: nobody makes them a second time. */
export function encodeRecord(record: PrivateRecord): Buffer {
  const { format, type, author, time, replaces, cites, body } = record;
  const bytes = Buffer.from(json({ format, type, author, time, replaces, cites, body }));
  assertRecord(bytes.length <= recordLimitBytes, '超过 1 MiB，长内容请存为字节再引用。');
  return bytes;
}

function assertRecord(holds: boolean, reason: string): asserts holds {
  if (!holds) throw new Error(`记录无效：${reason}`);
}

function isAuthor(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { kind, name, model, for: principal, key } = value;
  return (
    (kind === 'human' ? isAbsentOr(isText, model) : kind === 'agent' && isText(model)) &&
    isText(name) &&
    isAbsentOr(isText, principal) &&
    isAbsentOr(isHash, key)
  );
}

const bodyRules = new Map<string, (body: Record<string, unknown>) => boolean>([
  [
    'sylvent.message',
    ({ role, text }) =>
      ['user', 'agent', 'host'].includes(role as string) && typeof text === 'string',
  ],
  ['sylvent.turn', ({ status }) => isText(status)],
  [
    'sylvent.paper-work',
    ({ taskId, runId, sequence, status, materialIds, failures }) =>
      isHash(taskId) &&
      isHash(runId) &&
      Number.isSafeInteger(sequence) &&
      Number(sequence) > 0 &&
      ['working', 'pending', 'saved'].includes(status as string) &&
      Array.isArray(materialIds) &&
      Array.isArray(failures),
  ],
  [
    'sylvent.conversation-title',
    ({ conversation, title }) => isText(conversation) && isText(title),
  ],
]);
