/*
 * Checks how lines of placed glyph runs become plain text or table rows. `layOut` turns short
 * descriptions into the items that `pageText` expects, and the cases compare its whole output,
 * line breaks included.
 */
import { expect, test } from 'vitest';
import type { TextItem } from './cells.ts';
import { pageText } from './page-text.ts';

/**
 * Unless told otherwise a run is 10 high and upright. A height of 6 is below 0.85 of that and so
 * counts as small: a rise of 4 then gives `^`, and -2 gives `_`.
 */
type Run = readonly [
  x: number,
  text: string,
  more?: { rise?: number; height?: number; turn?: number },
];

/** Lines of text: each run has its place, and each character is 5 wide. */
function layOut(...lines: readonly (readonly Run[])[]): TextItem[] {
  return lines.flatMap((runs, line) =>
    runs.map(([x, str, { rise = 0, height = 10, turn = 0 } = {}], index) => ({
      str,
      width: 5 * str.length,
      height,
      transform: [height, turn, -turn, height, x, 700 - 12 * line + rise],
      hasEOL: index === runs.length - 1,
    })),
  );
}

/**
 * Columns begin 100 apart, so one-letter texts leave a gap of 95, far above the 8 at which cells
 * of this height part.
 */
const row = (...texts: string[]): Run[] => texts.map((text, column) => [100 * column, text]);
/**
 * Its 60 characters are 300 wide, past the limit of 100 for a single cell, so it ends a table.
 */
const body: Run[] = [[0, 'A line of body text that goes on over half of the page width']];

test.each<[string, Run[][], string]>([
  [
    'three rows of three columns are a table',
    [row('a', 'b', 'c'), row('1', '2', '3'), row('4', '5', '6'), body],
    `| a | b | c |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n${body[0]?.[1]}\n`,
  ],
  [
    'two rows are none',
    [row('a', 'b', 'c'), row('1', '2', '3'), body],
    `abc\n123\n${body[0]?.[1]}\n`,
  ],
  [
    'labels and missing values keep their columns',
    [
      row('a', 'b', 'c'),
      [[0, 'Group']],
      [
        [0, '1'],
        [200, '3'],
      ],
      row('4', '5', '6'),
      row('7', '8', '9'),
    ],
    '| a | b | c |\n| Group |  |  |\n| 1 |  | 3 |\n| 4 | 5 | 6 |\n| 7 | 8 | 9 |\n',
  ],
  [
    'raised and lowered text is marked in a table',
    [
      [
        [0, '10'],
        [10, '-5', { rise: 4, height: 6 }],
        [100, 'x'],
        [105, 'i', { rise: -2, height: 6 }],
        [200, 'c'],
        [205, 'd', { height: 6 }],
      ],
      row('1', '2', '3'),
      row('4', '5', '6'),
    ],
    '| 10^-5 | x_i | cd |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n',
  ],
  [
    'turned text is not lost',
    [row('a', 'b', 'c'), [[0, 'turned', { turn: 1 }]], row('1', '2', '3'), row('4', '5', '6')],
    '| a | b | c |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\nturned\n',
  ],
])('%s', (_, lines, text) => {
  expect(pageText(layOut(...lines))).toBe(text);
});
