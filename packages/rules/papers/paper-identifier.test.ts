/*
 * Feeds bare numbers, links and sentences to the parser and compares kind and value as one string,
 * with undefined for no match.
 */
import { expect, test } from 'vitest';
import { parsePaperIdentifier } from './paper-identifier.ts';

// A bare arXiv number must fill the whole text, so `pages 2101.00001` finds nothing. A DOI loses
// its closing `;.` but keeps `(1)`, and the full-width comma ends it in Chinese text.
test.each([
  ['a bare number', ' 2101.00001 ', 'arxiv 2101.00001'],
  ['a number with prefix and version', 'arXiv:2101.00001v12', 'arxiv 2101.00001'],
  ['a link to the PDF', 'see https://arxiv.org/pdf/0704.0001v2.pdf', 'arxiv 0704.0001'],
  ['the DOI that arXiv gives', 'https://doi.org/10.48550/ArXiv.2101.00001', 'arxiv 2101.00001'],
  ['a DOI in a sentence', 'It is doi:10.1000/ABC.(1);.', 'doi 10.1000/abc.(1)'],
  ['a DOI in a Chinese sentence', '见 10.1000/a.，第 3 页', 'doi 10.1000/a'],
  ['a DOI in angle brackets', '<https://doi.org/10.1000/a>', 'doi 10.1000/a'],
  ['an arXiv number of the old style', 'hep-th/9901001', undefined],
  ['a number within a text', 'pages 2101.00001', undefined],
  ['nothing', ' ', undefined],
  ['no text', 2101.00001, undefined],
])('%s', (_, input, found) => {
  const identifier = parsePaperIdentifier(input);
  expect(identifier ? `${identifier.kind} ${identifier.value}` : undefined).toBe(found);
});
