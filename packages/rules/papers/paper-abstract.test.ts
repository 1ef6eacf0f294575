/*
 * Covers two ways to an abstract: searching the front pages of a paper's text, and reading back
 * the section stored in a material. The cases fix where an abstract starts and ends, how broken
 * lines are joined and how long it may be.
 */
import { describe, expect, test } from 'vitest';
import { extractPaperAbstract, extractStoredMarkdownAbstract } from './paper-abstract.ts';

/**
 * Its 56 characters clear the minimum of 40, below which an abstract found in a paper counts as
 * none.
 */
const sentence = 'We measure how often a result can be repeated by others.';

describe('the abstract of a paper', () => {
  // `mea-` and `sure` join without the hyphen, and Chinese lines join without a blank. The marker
  // of page 3 cuts the text off before its heading is seen.
  test.each([
    ['a heading', `# Title\n## Abstract\n\n${sentence}\n\n## 1 Methods\nText`, sentence],
    ['a bold heading with the text behind it', `**Abstract.** ${sentence}`, sentence],
    ['a heading that two blanks set off', `Abstract  ${sentence}\n1 Introduction`, sentence],
    [
      'words and lines broken by the page',
      `Abstract\r\nWe mea-\r\nsure how often a result\r\ncan be repeated by others.\r\n† Equal`,
      sentence,
    ],
    [
      'Chinese lines',
      `摘 要：\n${'本文研究结果能否'.repeat(4)}\n${'由他人重复得到。'.repeat(4)}\n关键词：重复`,
      '本文研究结果能否'.repeat(4) + '由他人重复得到。'.repeat(4),
    ],
    ['paragraphs', `Abstract\n\n\n${sentence}\n\n\n${sentence}`, `${sentence}\n\n${sentence}`],
    ['bold words within it', `Abstract\n**Aim** ${sentence}`, `**Aim** ${sentence}`],
    ['the second page', `<!-- page 2 -->\nAbstract\n${sentence}`, sentence],
    ['the third page', `<!-- page 3 -->\nAbstract\n${sentence}`, ''],
    ['39 characters', `Abstract\n${'a'.repeat(39)}`, ''],
    ['no heading', sentence, ''],
  ])('%s', (_, text, abstract) => {
    expect(extractPaperAbstract(text)).toBe(abstract);
  });

  // The limit is 1800 UTF-16 units before the ellipsis. For the emoji, `a` and 899 pairs make 1 +
  // 2 × 899 = 1799; one more pair would cross the limit and be split.
  test.each([
    ['ends after a whole word', 'word '.repeat(400), `${'word '.repeat(359)}word…`],
    [
      'keeps Chinese text after its last blank',
      `用 ${'字'.repeat(2000)}`,
      `用 ${'字'.repeat(1798)}…`,
    ],
    ['never halves a character', `a${'😀'.repeat(1000)}`, `a${'😀'.repeat(899)}…`],
  ])('that is too long %s', (_, text, abstract) => {
    expect(extractPaperAbstract(`Abstract\n${text}`)).toBe(abstract);
  });
});

// A stored section runs to the end of the text, later headings included, and has no minimum
// length, so `Short.` is kept. Without such a section the search for a paper's abstract takes
// over.
test.each([
  ['is read back whole', `# T\n\n## 摘要\n\nShort.\n\n## More`, 'Short.\n\n## More'],
  ['may be missing', '## 摘要\n\n文献库里没有这篇的摘要。', ''],
  ['may be that of a paper', `Abstract: ${sentence}`, sentence],
])('the abstract of a stored material %s', (_, text, abstract) => {
  expect(extractStoredMarkdownAbstract(text)).toBe(abstract);
});
