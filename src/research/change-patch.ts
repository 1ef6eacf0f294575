/*
 * Compares two objects member by member and descends where both values are objects, so that equal
 * members stay out of the patch at each depth.
 */
import { isDeepStrictEqual } from 'node:util';
import { isObject } from '#core/record-values';

/** The merge patch that makes `after` of `before`: what is gone becomes null. */
export function changePatch(before: object, after: object): { [member: string]: unknown } {
  const [old, now] = [new Map(Object.entries(before)), new Map(Object.entries(after))];
  const members = [...new Set([...old.keys(), ...now.keys()])];
  const changed = members.filter((name) => !isDeepStrictEqual(old.get(name), now.get(name)));
  return Object.fromEntries(changed.map((name) => [name, change(old.get(name), now.get(name))]));
}

function change(before: unknown, after: unknown): unknown {
  // Only undefined and null end as null here; 0, false or an empty text is written as it is.
  return isObject(before) && isObject(after) ? changePatch(before, after) : (after ?? null);
}
