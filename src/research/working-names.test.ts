/*
 * Pins down, as pairs of input and result, how names and paths are made fit to lie in a project.
 */
import { expect, test } from 'vitest';
import { sanitizeRelativeArtifactPath, sanitizeWorkingName } from './working-names.ts';

// The limit of 80 includes the extension, so `.pdf` leaves 76 for the stem. Separators left at the
// cut are dropped, and an emoji is not split in half.
test.each([
  ['con.txt', '_con.txt'],
  ['a<b>c?.pdf', 'a_b_c_.pdf'],
  ['图  1\n.png', '图 1_.png'],
  ['...', 'untitled'],
  [undefined, 'untitled'],
  ['a. .pdf', 'a.pdf'],
  [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(76)}.pdf`],
  [`${'a'.repeat(70)} - ${'b'.repeat(20)}`, `${'a'.repeat(70)} - bbbbbbb`],
  [`${'a'.repeat(75)}- b.pdf`, `${'a'.repeat(75)}.pdf`],
  [`${'a'.repeat(75)}😀.pdf`, `${'a'.repeat(75)}.pdf`],
])('%j lies in a project as %j', (name, expected) => {
  expect(sanitizeWorkingName(name)).toBe(expected);
});

test('a folder has no extension, and a short limit leaves eight characters', () => {
  const options = { maxLength: 5, keepExtension: false };
  expect(sanitizeWorkingName('version 1.2', options)).toBe('version');
  expect(sanitizeWorkingName('abcdefghij.markdown', { maxLength: 5 })).toBe('abcdefgh.markdown');
});

// `..` is dropped, not resolved, so `out` stays.
test.each([
  ['C:\\out\\..\\a?.csv', 'C_/out/a_.csv'],
  ['/./a.csv', 'a.csv'],
  ['../..', null],
])('the output %j is kept as %j', (path, expected) => {
  expect(sanitizeRelativeArtifactPath(path)).toBe(expected);
});
