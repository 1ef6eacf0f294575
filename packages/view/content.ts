import { isObject } from '#base/is-object';
import type { JsonObject, ObservationBody } from '#yarex4/types';
import type { Measure, RefGroup } from './board.ts';

/** Roles of cards that assert something, and so have to rest on a material or on an execution. */
export const assertionRoles: ReadonlySet<string | undefined> = new Set([
  'judgment',
  'background',
  'evidence',
]);

/** What a citing role says about the cited: that it is a basis, is mentioned, or is named. */
export function groupOf(as: string): RefGroup {
  if (as === 'mention') return 'mention';
  return basisRoles.has(as) ? 'basis' : 'designation';
}

const basisRoles = new Set(['source', 'basis', 'derived-from', 'evidence']);

/** Two bodies have the same content when these texts are equal; suggested next steps are none. */
export function contentOf({ next: _, ...content }: JsonObject): string {
  return JSON.stringify(content, (_, value) => (isObject(value) ? sortMembers(value) : value));
}

function sortMembers(value: object): object {
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}

/**
 * A passage so that it is found in the text of a PDF, which may have spaces between all letters,
 * words hyphenated at the end of a line, bars between the cells of a table and page marks.
 */
export function normalized(passage: unknown): string {
  return String(passage ?? '')
    .replace(/<!-- page \d+ -->/g, '')
    .normalize('NFKC')
    .replace(/[\s\u00ad|]+/g, '')
    .replace(/(?<=^|\p{L})[-\u2010](?=\p{L}|$)/gu, '')
    .toLowerCase();
}

/** The first of the measured values: rows of one table often share a title, but not this. */
export function measureOf(measurements: ObservationBody['measurements'] = []): Measure | null {
  const [first] = measurements;
  if (!first) return null;
  const { name, value, unit = '', conditions = {} } = first;
  const count = measurements.length > 1 ? ` 等 ${measurements.length} 项` : '';
  return {
    head: `${name} ${value}${unit}${count}`,
    ...(Object.keys(conditions).length > 0 && { conditions }),
  };
}
