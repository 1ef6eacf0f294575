import { hashPattern } from './files.ts';

/** A text that shows something: neither empty nor blank. */
export function isText(value: unknown, limit = Number.POSITIVE_INFINITY): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= limit;
}

export function isHash(value: unknown): value is string {
  return typeof value === 'string' && hashPattern.test(value);
}

/** Extensions name their types and roles with a namespace: `sylvent.request`. */
export function namespaced(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z0-9-]*\.[a-z][a-z0-9-]*$/.test(value);
}

export function isAbsentOr(rule: (value: unknown) => boolean, value: unknown): boolean {
  return value === undefined || rule(value);
}
