/*
 * Checks what is worked out for a board node: its full bibliography, the short line made of it and
 * the text its card shows. The nodes are built by one helper, and expected values are compared
 * whole, so inferred fields that should be absent count as failures.
 */
import { describe, expect, test } from 'vitest';
import {
  type BibliographicNode,
  formatShortBibliography,
  materialDisplayContent,
  resolveMaterialBibliography,
} from './material-bibliography.ts';

/**
 * `material` is set after the spread, so the facts given first win over any in `node`.
 */
const material = (
  facts: BibliographicNode['material'],
  node: Partial<BibliographicNode> = {},
): BibliographicNode => ({ kind: 'material', ...node, material: facts });

describe('the bibliography of a material', () => {
  // In the first case the title ends in 2021 but the publication line says 2024, and the line wins
  // because it is spread later. In the third, the number 1912.00001 gives 2000 + 19 = 2019. In the
  // fourth, the recorded title beats the node's own, while the missing abstract is filled in from
  // the material.
  test.each<[string, BibliographicNode, object | null]>([
    [
      'is read from the text of older ones',
      material(
        { filename: 'a.md' },
        { title: '题目（2021）', content: '作者：甲、乙\n出处: 2024 · NeurIPS · 口头报告' },
      ),
      {
        title: '题目',
        authors: ['甲', '乙'],
        year: 2024,
        venue: 'NeurIPS · 口头报告',
        isPaper: true,
      },
    ],
    [
      'is read from their title',
      material({ filename: 'a.md' }, { title: 'Title (2021) ' }),
      { title: 'Title', year: 2021, isPaper: false },
    ],
    [
      'is read from their origin',
      material({ origin: 'https://arxiv.org/abs/1912.00001', filename: 'a.PDF' }),
      {
        title: 'a.PDF',
        year: 2019,
        arxiv: '1912.00001',
        url: 'https://arxiv.org/abs/1912.00001',
        isPaper: true,
      },
    ],
    [
      'is what was recorded, but for a link that is none',
      material(
        { bibliography: { title: 'Recorded', url: 'javascript:alert(1)' }, abstract: 'Short.' },
        { title: 'Other' },
      ),
      { title: 'Recorded', abstract: 'Short.', isPaper: true },
    ],
    ['is none for a card', { kind: 'note', title: 'Title' }, null],
  ])('%s', (_, node, bibliography) => {
    expect(resolveMaterialBibliography(node)).toEqual(bibliography);
  });

  // With several authors only the last word of the first name stays, `Ada B. Lovelace` giving
  // `Lovelace et al.`; a single author is written in full. An arXiv number stands in for a missing
  // venue, and a title alone gives an empty line.
  test.each([
    [
      { authors: ['Ada B. Lovelace', 'C. Babbage'], venue: 'ICML', year: 2020 },
      'Lovelace et al. · ICML · 2020',
    ],
    [{ authors: ['Ada Lovelace'], venue: 'arXiv 预印本' }, 'Ada Lovelace · arXiv'],
    [{ arxiv: '2501.00001', year: 2025 }, 'arXiv · 2025'],
    [{ title: 'Title' }, ''],
  ])('in a line: %j', (bibliography, line) => {
    expect(formatShortBibliography(material({ bibliography }))).toBe(line);
  });
});

// The order of the checks shows here: `textless` outweighs any content, and a `.pdf` filename
// alone makes a paper, whose content `a` is then held back. Only a first heading equal to the
// title is cut off.
test.each<[string, BibliographicNode, string]>([
  ['a card shows its text', { kind: 'note', content: '# A' }, '# A'],
  [
    'a note does not repeat its title',
    material({}, { title: 'Title', content: '# Title\n\nText\n' }),
    'Text',
  ],
  [
    'another heading stays',
    material({}, { title: 'Title', content: '# A\n\nText' }),
    '# A\n\nText',
  ],
  [
    'a paper shows its abstract',
    material({ readingCopy: {}, abstract: 'Short.' }, { content: '<!-- page 1 -->' }),
    'Short.',
  ],
  ['a paper without abstract shows nothing', material({ filename: 'a.pdf' }, { content: 'a' }), ''],
  ['what has no text shows nothing', material({ textless: true }, { content: 'a' }), ''],
])('%s', (_, node, text) => {
  expect(materialDisplayContent(node)).toBe(text);
});
