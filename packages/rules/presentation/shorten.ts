import { cutText } from '#base/cut-text';
import { isObject } from '#base/is-object';

/**
 * Keeps the beginning and the end of long texts, and the newest items of long lists. It does so at
 * every depth, for what a tool replies may be a tree of texts and lists of any length.
 */
export function shorten<Value>(value: Value, textLimit?: number): Value;
export function shorten(value: unknown, textLimit = 12_000): unknown {
  if (typeof value === 'string') return shortenText(value, textLimit);
  if (Array.isArray(value)) return value.slice(-600).map((item) => shorten(item, textLimit));
  if (!isObject(value)) return value;
  const members = Object.entries(value);
  return Object.fromEntries(members.map(([name, member]) => [name, shorten(member, textLimit)]));
}

/** Stands where the middle of a text was left out. */
export const foldedNote = '\n...[长输出已折叠，完整日志见本机运行日志]...\n';

/**
 * Without halving a character. The last step also makes the result a text of its own: as long as
 * there are mere pieces of a text, all of it stays in memory.
 */
function shortenText(text: string, limit: number): string {
  if (text.length <= limit) return text.toWellFormed();
  const end = text.slice(-limit / 4).replace(/^[\udc00-\udfff]/, '');
  return `${cutText(text, (limit * 3) / 4)}${foldedNote}${end}`.toWellFormed();
}
