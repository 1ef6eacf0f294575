import { isObject } from '#base/is-object';
import { parseObject } from '#base/parse-object';

/** One line of a session log of Codex. */
export interface SessionRecord {
  readonly type: string;
  readonly timestamp: string;
  /** Logs of older versions have none. */
  readonly ordinal?: number;
  readonly payload: Payload;
}

export interface Payload {
  // biome-ignore lint/suspicious/noExplicitAny: each kind of record has members of its own
  readonly [member: string]: any;
}

/** Null for a line that is no record. */
export function parseRecord(line: string): SessionRecord | null {
  const record = parseObject(line);
  return isObject(record?.payload) ? (record as unknown as SessionRecord) : null;
}

/** What was said, or what a tool gave back to the model. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return JSON.stringify(content ?? '');
  return content.map((part) => part?.text ?? '').join('');
}
