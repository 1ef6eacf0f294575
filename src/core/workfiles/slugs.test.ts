/*
 * Tables of titles and file names with the exact result expected of each, so that a changed limit,
 * fallback or digest length shows up as a different string.
 */
import { describe, expect, test } from 'vitest';
import { sha256 } from '#system/digest';
import { englishFilename, englishSlug } from './slugs.ts';

/**
 * Eight characters, as in `distinguish`, which digests the trimmed text: ' 实验一 ' must give the
 * digest of '实验一'.
 */
const digest = (text: string) => sha256(text).slice(0, 8);

describe('a folder name drawn from a title', () => {
  // Limits below 8 count as 8, so `maxLength: 3` still leaves 'abcdefgh'. An id needs four letters
  // or digits once its punctuation is gone; '7-f-3' leaves three, and the digest steps in.
  test.each([
    ['words', 'Attention Is All You Need', {}, 'attention-is-all-you-need'],
    ['accents and full-width letters', 'Schrödinger ＡＢ', {}, 'schrodinger-ab'],
    ['whole words up to the limit', 'abc defg hi', { maxLength: 8 }, 'abc-defg'],
    ['a first word beyond the limit', 'abcdefghijk l', { maxLength: 3 }, 'abcdefgh'],
    ['no Latin letters', ' 实验一 ', { fallback: 'experiment' }, `experiment-${digest('实验一')}`],
    ['a single letter', 'x1', {}, `item-${digest('x1')}`],
    ['a device of Windows', 'CON', {}, `item-${digest('CON')}`],
    ['an id to tell it apart', '实验一', { id: '7F-3a_99-0011' }, 'item-7f3a9900'],
    ['an id that is too short', '实验一', { id: '7-f-3' }, `item-${digest('实验一')}`],
    ['nothing at all', '', { fallback: '？' }, 'item'],
    ['a long fallback', '', { fallback: 'a'.repeat(23).concat(' bc') }, 'a'.repeat(23)],
  ])('%s', (_, title, options, expected) => {
    expect(englishSlug(title, options)).toBe(expected);
  });
});

describe('a file name drawn from another', () => {
  // The extension counts towards the limit of 64: '.json' leaves 59, seven words with their
  // hyphens take 55, and an eighth would make it 63.
  test.each([
    ['a path of Windows', 'C:\\数据\\结果.CSV', 'table', `table-${digest('结果')}.csv`],
    ['no extension of its own', 'Final Results', '表.XLSX', 'final-results.xlsx'],
    ['nothing but an extension', '.csv', undefined, 'file.csv'],
    ['no name, and a device as fallback', '', 'aux.txt', '_aux.txt'],
    [
      'a long name',
      `${'abcdefg '.repeat(20)}.json`,
      undefined,
      `${'abcdefg-'.repeat(7).slice(0, -1)}.json`,
    ],
  ])('%s', (_, name, fallback, expected) => {
    expect(englishFilename(name, fallback)).toBe(expected);
  });
});
