/*
 * Reduces a database record, or any stored value, to trimmed bibliography fields, with null when
 * none is left. paperBibliography first settles year, DOI, arXiv number and link, then passes the
 * record to sanitizeBibliography, which does the cleaning for both.
 */
import { cutText } from '#base/cut-text';
import { isObject } from '#base/is-object';
import { isWebLink } from '#rules/safe-link';
import { missingAbstractNote } from './paper-abstract.ts';
import { parsePaperIdentifier } from './paper-identifier.ts';

export interface Bibliography {
  readonly title?: string;
  readonly authors?: readonly string[];
  readonly year?: number;
  readonly venue?: string;
  readonly doi?: string;
  readonly arxiv?: string;
  /** As it was given: only what `isWebLink` allows may become a link. */
  readonly url?: string;
  readonly abstract?: string;
}

/** The bibliography of a paper as literature databases describe it; null when nothing is known. */
export function paperBibliography(paper: unknown): Bibliography | null {
  if (!isObject(paper)) return null;
  const { year, link, url } = paper;
  // Only the first filled text of these four is parsed, in this order: with an id of
  // `arXiv:2101.00001v2` the links are not searched for a number.
  const names = [paper.id, link, url, paper.doi].map(cleanText);
  const identifier = parsePaperIdentifier(names.find(Boolean));
  // The spread comes first so that the derived fields replace the raw ones. A false, null or
  // undefined among them counts as unknown further on.
  return sanitizeBibliography({
    ...paper,
    year: Number(year) > 1000 && Number(year) < 3000 ? year : null,
    doi: cleanText(paper.doi) || (identifier?.kind === 'doi' && identifier.value),
    arxiv: identifier?.kind === 'arxiv' && identifier.value,
    url: [link, url].map(cleanText).find(isWebLink),
  });
}

/** Keeps of any value what a bibliography holds; null when that is nothing. */
export function sanitizeBibliography(input: unknown): Bibliography | null {
  if (!isObject(input)) return null;
  const abstract = cleanText(input.abstract);
  // Each unknown field becomes an empty string or an empty list, which the filter below then
  // removes.
  const fields = {
    title: cleanText(input.title),
    authors: Array.isArray(input.authors) ? input.authors.map(cleanText).filter(Boolean) : [],
    year: Number.isSafeInteger(input.year) ? (input.year as number) : '',
    venue: cleanText(input.venue),
    doi: cleanText(input.doi).toLowerCase(),
    arxiv: cleanText(input.arxiv),
    url: cleanText(input.url),
    abstract: abstract === missingAbstractNote ? '' : cutText(abstract, 4000),
  };
  // `String([])` is also empty, so one comparison drops blank texts, a missing year and an empty
  // list of authors.
  const known = Object.entries(fields).filter(([, value]) => String(value) !== '');
  return known.length > 0 ? Object.fromEntries(known) : null;
}

function cleanText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
