/*
 * Checks that nativeLocator sorts the members of a locator into standard ones, namespaced
 * extensions and the private extension, and that projectLocator restores what was given. The
 * second table holds input that is normalized on the way in and so need not come back alike.
 */
import { describe, expect, test } from 'vitest';
import type { CiteLocator } from '#view/projected-record';
import type { JsonObject } from '#yarex4/types';
import { nativeLocator, projectLocator } from './locators.ts';

const own = (members: JsonObject) => ({ extensions: { 'sylvent.locator': members } });

describe('a place in a source is stored, and shown again as it was given', () => {
  // A member whose value has the wrong type for the format goes to the private extension instead
  // of being lost. Lines '5-2' end before they start and '0' is below the first line, so both stay
  // text there. A dotted name such as 'org.example.frame' becomes an extension of its own.
  test.each<[CiteLocator, object]>([
    [
      { page: 3, quote: 'a b' },
      { page: 3, quote: 'a b' },
    ],
    [{ lines: '3' }, { lines: { start: 3, end: 3 } }],
    [{ lines: '3-12' }, { lines: { start: 3, end: 12 } }],
    [{ lines: '5-2' }, own({ lines: '5-2' })],
    [{ lines: '0' }, own({ lines: '0' })],
    [{ slide: 4 }, own({ slide: 4 })],
    [{ 'org.example.frame': 2 }, { extensions: { 'org.example.frame': 2 } }],
    [{ time: '01:23:45' } as never, own({ time: '01:23:45' })],
    [{ page: 'iv' } as never, own({ page: 'iv' })],
  ])('%j', (given, stored) => {
    expect(nativeLocator(given)).toEqual(stored);
    expect(projectLocator(stored)).toEqual(given);
  });
});

// Undefined and empty members are dropped, while slide 4 joins the members already in the private
// extension.
test.each<[CiteLocator, object]>([
  [{ lines: '3 - 12' }, { lines: { start: 3, end: 12 } }],
  [{ lines: { start: 3, end: 3 } }, { lines: { start: 3, end: 3 } }],
  [{ page: undefined, figure: '2', table: '', lines: '' }, { figure: '2' }],
  [{ slide: 4, ...own({ row: 1 }) }, own({ row: 1, slide: 4 })],
])('%j is stored as %j', (given, stored) => {
  expect(nativeLocator(given)).toEqual(stored);
});

test('what is no locator is left for the check of the record', () => {
  expect(nativeLocator('p. 3' as never)).toBe('p. 3');
});
