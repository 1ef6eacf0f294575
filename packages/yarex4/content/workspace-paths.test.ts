/*
 * Pins down how names are made fit for a file and how a path gets a number.
 */
import { expect, test } from 'vitest';
import { numberedWorkspacePath, sanitizeSegment } from './workspace-paths.ts';

// The long rows meet different limits: 160 UTF-16 units end the `x` names, while 80 characters of
// three bytes fill the 240 bytes. A halved emoji goes entirely.
test.each([
  ['论文 (终稿).pdf', '论文 (终稿).pdf'],
  ['a/b\\c:d*?.txt', 'a_b_c_d__.txt'],
  [' . name . ', 'name'],
  ['line\nbreak', 'line_break'],
  ['e\u0301.txt', '\u00e9.txt'],
  ['...', 'file'],
  ['aux.txt', '_aux.txt'],
  ['COM1', '_COM1'],
  ['auxiliary.txt', 'auxiliary.txt'],
  ['x'.repeat(200), 'x'.repeat(160)],
  [`${'x'.repeat(159)}😀`, 'x'.repeat(159)],
  [`${'x'.repeat(159)} .pdf`, 'x'.repeat(159)],
  ['题'.repeat(100), '题'.repeat(80)],
])('a file called %j is kept as %j', (name, expected) => {
  expect(sanitizeSegment(name)).toBe(expected);
});

// A dot and 15 characters make 16, still an extension; one more and the number goes last.
test.each([
  ['materials/a.pdf', 1, 'materials/a.pdf'],
  ['materials/a.pdf', 2, 'materials/a-2.pdf'],
  ['v1.2/notes', 3, 'v1.2/notes-3'],
  ['.env', 2, '.env-2'],
  ['a.tar.gz', 2, 'a.tar-2.gz'],
  ['a.123456789012345', 2, 'a-2.123456789012345'],
  ['a.1234567890123456', 2, 'a.1234567890123456-2'],
])('%s becomes, as number %i, %s', (path, index, expected) => {
  expect(numberedWorkspacePath(path, index)).toBe(expected);
});
