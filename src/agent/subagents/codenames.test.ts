/*
 * Checks how names for subagents are picked, with fixed draws in place of chance, so that each
 * expected name follows from the order of the list. A name in use blocks its counterpart in the
 * other language too.
 */
import { describe, expect, test } from 'vitest';
import {
  deterministicScholarCodename,
  pickScholarCodename,
  SCHOLAR_CODENAME_PAIRS,
  SCHOLAR_CODENAMES,
  SCHOLAR_CODENAMES_ZH,
  scholarCodenameAliases,
} from './codenames.ts';

test('every scientist has one name in each language', () => {
  expect(new Set(SCHOLAR_CODENAME_PAIRS.flat().map((name) => name.toLowerCase())).size).toBe(48);
  expect(SCHOLAR_CODENAMES.filter((name) => !/^[A-Z][a-z]{3,7}$/.test(name))).toEqual([]);
  expect(SCHOLAR_CODENAMES_ZH.filter((name) => !/^\p{Script=Han}{2,4}$/u.test(name))).toEqual([]);
});

describe('a new subagent', () => {
  const first = { random: () => 0 };
  // A draw of 0 picks the first free name, and 0.999999 the last, as floor(0.999999 × 24) is 23.
  // Where `居里2` is in use, its alias `Curie2` is taken as well, so the search for a free number 2
  // goes on to Newton.
  test.each([
    ['is called after any scientist', [], { random: () => 0.999_999 }, 'Huygens'],
    ['bears no name that is in use, in whatever language', ['CURIE ', '牛顿'], first, 'Noether'],
    [
      'has its name in the language of its reader',
      ['Curie'],
      { ...first, language: 'zh-CN' },
      '牛顿',
    ],
    ['is the second of its name once all are in use', SCHOLAR_CODENAMES_ZH, first, 'Curie2'],
    [
      'is not the second where that one speaks Chinese',
      [...SCHOLAR_CODENAMES, '居里2'],
      first,
      'Newton2',
    ],
    ['may be called as a scientist with a number is', ['Curie2', 'curie7'], first, 'Curie'],
  ])('%s', (_, used, options, name) => {
    expect(pickScholarCodename(used, options)).toBe(name);
  });

  test.each([
    ['a', 0xe40c292c],
    ['foobar', 0xbf9cf968],
  ])('of a stored turn is always called the same, by the hash of “%s”', (thread, hash) => {
    // For “a” the draw is about 0.891, which gives index 21: Linnaeus. Once that is in use, the
    // same draw gives index 20 of the 23 names left: Franklin.
    const name = SCHOLAR_CODENAMES[Math.floor((hash / 2 ** 32) * 24)];
    expect(deterministicScholarCodename(thread, [])).toBe(name);
    expect(deterministicScholarCodename(thread, [`${name}`])).not.toBe(name);
  });
});

test.each([
  [' curie2 ', ['curie2', '居里2']],
  ['居里', ['居里', 'Curie']],
  ['Sylvia7', ['Sylvia7']],
  [' ', []],
])('other names of “%s”', (name, aliases) => {
  expect(scholarCodenameAliases(name)).toEqual(aliases);
});
