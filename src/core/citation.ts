/*
 * Decides whether an unknown value is a well-formed citation. `isCitation` checks the role, the
 * target and the note itself and hands the locator to `validLocator`, which tests each entry by
 * the rule for its key. The answer is a plain boolean, so a caller does not learn which part
 * failed.
 */
import { isObject } from '#base/is-object';
import { isAbsentOr, isHash, isText, namespaced } from './record-values.ts';

/** Cites either a record by its id or bytes by their hash. */
export interface Citation {
  /** One of `citeRoles`, or a namespaced role. */
  readonly as: string;
  readonly record?: string;
  readonly object?: string;
  /** Helps a reader to find the spot; what is cited is the whole. */
  readonly locator?: Readonly<Record<string, string | number>>;
  readonly at?: string;
}

export const citeRoles: readonly string[] = [
  'content',
  'derived-from',
  'source',
  'artifact',
  'artifact-source',
  'task',
  'start',
  'output',
  'log',
  'evidence',
  'basis',
  'subject',
  'criteria',
  'experiment',
  'file',
  'mention',
];

export function isCitation(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { as, record, object, locator, at } = value;
  // Exactly one target is allowed: without `object`, `record` must be a hash; with it, `record`
  // must be absent. Neither or both fails.
  return (
    (citeRoles.includes(as as string) || namespaced(as)) &&
    (object === undefined ? isHash(record) : record === undefined && isHash(object)) &&
    isAbsentOr(validLocator, locator) &&
    isAbsentOr((text) => isText(text, 500), at)
  );
}

export function validLocator(value: unknown): boolean {
  if (!isObject(value)) return false;
  const spots = Object.entries(value);
  // A locator may be left out, but an empty one is refused.
  return spots.length > 0 && spots.every(([key, spot]) => isSpot(key, spot));
}

function isSpot(key: string, value: unknown): boolean {
  const rule = locatorRules.get(key);
  // A key without a rule must be namespaced, and then takes a label or a whole number.
  return rule ? rule(value) : namespaced(key) && (isLabel(value) || Number.isSafeInteger(value));
}

/**
 * In a map, a key such as `constructor` finds no inherited value that would pass for a rule.
 */
const locatorRules = new Map<string, (value: unknown) => boolean>([
  ['page', (value) => Number.isSafeInteger(value) && Number(value) >= 1],
  ['section', isLabel],
  ['figure', isLabel],
  ['table', isLabel],
  ['path', isPathInside],
  ['quote', (value) => isText(value, 200)],
  ['lines', isLabel],
  ['time', isLabel],
]);

export const locatorKeys: readonly string[] = [...locatorRules.keys()];

function isLabel(value: unknown): boolean {
  return isText(value, 120);
}

/**
 * `a/b.txt` passes; `/a`, `a//b` and `a/` fail by their empty part, `../a` by its dots.
 */
function isPathInside(value: unknown): boolean {
  return (
    isText(value) &&
    !value.includes('\\') &&
    value.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
  );
}
