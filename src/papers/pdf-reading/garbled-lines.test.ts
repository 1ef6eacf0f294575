/*
 * Pins the thresholds: three capital words without a common one count as garbled, and so do three
 * replacement marks.
 */
import { expect, test } from 'vitest';
import { countGarbledLines } from './garbled-lines.ts';

test.each([
  ['DFFXUDF\\ YHUVXV HSRFK'.toUpperCase(), 1],
  ['MATERIALS AND METHODS USED', 0],
  ['DFFXUDF\\ YHUVXV HSRFK a', 0],
  ['TWO WORDS', 0],
  ['a \ufffd\ufffd b \ufffd', 1],
  ['a \ufffd\ufffd', 0],
])('%j has %d garbled lines', (text, count) => {
  expect(countGarbledLines(text)).toBe(count);
});
