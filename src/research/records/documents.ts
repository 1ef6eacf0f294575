import { isObject } from '#base/is-object';
import type { Reference } from '#yarex4/types';

export { numberedWorkspacePath as numberedPath } from '#yarex4/content';

/** A copy that strict JSON can hold: without members that are not set, and null for such an item. */
export function stripUndefined<Value>(value: Value): Value;
export function stripUndefined(value: unknown): unknown {
  if (Array.isArray(value)) return Array.from(value, (item) => stripUndefined(item ?? null));
  if (!isObject(value)) return value;
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  return Object.fromEntries(members.map(([name, member]) => [name, stripUndefined(member)]));
}

/** A key for the next reference: `link-3` for the third, or the first number after it that is free. */
export function freeKey(
  word: string,
  refs: readonly Reference[],
  { kept = [] }: { kept?: readonly Reference[] } = {},
): string {
  const used = new Set([...refs, ...kept].map(({ key }) => key));
  let number = refs.length + 1;
  while (used.has(`${word}-${number}`)) number++;
  return `${word}-${number}`;
}
