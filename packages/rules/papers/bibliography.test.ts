/*
 * Runs paperBibliography on raw database records and sanitizeBibliography on stored or foreign
 * values, comparing whole objects, so a field that should have been dropped makes a test fail.
 */
import { expect, test } from 'vitest';
import { paperBibliography, sanitizeBibliography } from './bibliography.ts';

test('what a literature database knows of a paper becomes its bibliography', () => {
  const paper = {
    id: 'arXiv:2101.00001v2',
    link: 'ftp://example.org/paper',
    url: ' HTTPS://example.org/paper ',
    doi: '10.1000/ABC',
    title: ' Title ',
    authors: [' A. Author ', '', null],
    year: 2021,
    venue: ' ',
    abstract: '文献库里没有这篇的摘要。',
    citations: 3,
  };
  // The id gives the arXiv number without `v2`. The ftp link is no web link, so `url` takes its
  // place, trimmed but with its capitals. The blank venue, the note for a missing abstract and the
  // unknown `citations` all drop out.
  expect(paperBibliography(paper)).toEqual({
    title: 'Title',
    authors: ['A. Author'],
    year: 2021,
    doi: '10.1000/abc',
    arxiv: '2101.00001',
    url: 'HTTPS://example.org/paper',
  });
  // 3000 lies just outside the open range of years, 1001 to 2999.
  expect(paperBibliography({ id: 'doi:10.1000/A', year: 3000 })).toEqual({ doi: '10.1000/a' });
});

test('a bibliography from outside keeps its well-formed fields', () => {
  const abstract = 'a'.repeat(5000);
  const input = { year: 999, url: 'ftp://a', doi: ' 10.1/A ', title: 1, authors: [], abstract };
  // Neither the range of years nor the kind of link is checked here, unlike in paperBibliography.
  expect(sanitizeBibliography(input)).toEqual({
    year: 999,
    url: 'ftp://a',
    doi: '10.1/a',
    abstract: 'a'.repeat(4000),
  });
});

test.each([[null], ['text'], [[{ title: 'a' }]], [{ title: ' ', year: 1.5, other: 'a' }]])(
  '%j holds no bibliography',
  (input) => {
    expect(sanitizeBibliography(input)).toBeNull();
    expect(paperBibliography(input)).toBeNull();
  },
);
