import { isWebLink } from '#rules/safe-link';
import { type Bibliography, sanitizeBibliography } from './bibliography.ts';
import { extractStoredMarkdownAbstract } from './paper-abstract.ts';
import { type PaperIdentifier, parsePaperIdentifier } from './paper-identifier.ts';

/** What is read of a node of the board. */
export interface BibliographicNode {
  readonly kind: string;
  readonly title?: string;
  readonly content?: string;
  readonly material?: {
    readonly bibliography?: unknown;
    readonly origin?: string;
    readonly filename?: string;
    readonly mediaType?: string;
    readonly abstract?: string;
    readonly readingCopy?: unknown;
    readonly textless?: boolean;
  };
}

export interface MaterialBibliography extends Bibliography {
  /** Whether the material is taken for a publication. */
  readonly isPaper: boolean;
}

/**
 * The bibliography of a material; null for any other node. What is not recorded is read from the
 * origin, the title and the text: older materials have nothing else.
 */
export function resolveMaterialBibliography({
  kind,
  title,
  content = '',
  material,
}: BibliographicNode): MaterialBibliography | null {
  if (kind !== 'material' || !material) return null;
  const recorded = sanitizeBibliography(material.bibliography);
  const origin = material.origin?.trim() ?? '';
  const identifier = parsePaperIdentifier(origin);
  const name = title?.trim() || material.filename?.trim() || '';
  const titleYear = /[(（]((?:19|20)\d\d)[)）]$/.exec(name);
  const authors = /^(?:作者|Authors?)[:：](.*)/im.exec(content)?.[1];
  const publication = /^(?:出处|Venue|Published in)[:：](.*)/im.exec(content)?.[1];
  const inferred = {
    title: titleYear ? name.slice(0, titleYear.index) : name,
    authors: authors?.split(/[、,，;；]/),
    year: titleYear ? Number(titleYear[1]) : identifier && yearOfArxiv(identifier),
    ...(publication !== undefined && readPublication(publication)),
    ...(identifier && { [identifier.kind]: identifier.value }),
    abstract:
      material.abstract?.trim() ||
      (!material.readingCopy && extractStoredMarkdownAbstract(content)),
  };
  return {
    ...sanitizeBibliography({
      ...inferred,
      ...recorded,
      url: [recorded?.url ?? '', origin].find(isWebLink),
    }),
    isPaper:
      recorded !== null ||
      identifier !== null ||
      material.mediaType === 'application/pdf' ||
      /\.pdf$/i.test(material.filename || name) ||
      authors !== undefined ||
      publication !== undefined,
  };
}

/** An arXiv number begins with the year and the month of its paper. */
function yearOfArxiv({ kind, value }: PaperIdentifier): number | null {
  return kind === 'arxiv' ? 2000 + Number(value.slice(0, 2)) : null;
}

/** `2024 · NeurIPS`, or only one of them. */
function readPublication(line: string): { year?: number; venue: string } {
  const [first = '', ...others] = line.trim().split(/\s*·\s*/);
  if (!/^(?:19|20)\d\d$/.test(first)) return { venue: line };
  return { year: Number(first), venue: others.join(' · ') };
}

/** The text that the card of a node shows: of a paper its abstract, never its reading copy. */
export function materialDisplayContent(
  node: BibliographicNode,
  bibliography = resolveMaterialBibliography(node),
): string {
  const { title, content = '', material } = node;
  if (node.kind !== 'material') return content;
  if (material?.textless) return '';
  if (material?.readingCopy || bibliography?.isPaper) return bibliography?.abstract ?? '';
  const text = content.trim();
  const heading = /^# (.*)[\r\n]+/.exec(text);
  const isRepeated = heading?.[1]?.trim() === (bibliography?.title ?? title);
  return heading && isRepeated ? text.slice(heading[0].length).trim() : text;
}

/** `Vaswani et al. · NeurIPS · 2017`; empty for a node that is no material. */
export function formatShortBibliography(node: BibliographicNode): string {
  const { authors = [], venue, arxiv, year } = resolveMaterialBibliography(node) ?? {};
  const [first] = authors;
  const author = authors.length > 1 ? `${first?.split(' ').at(-1)} et al.` : first;
  const place = venue ? venue.replace(/^arxiv\s*预印本$/i, 'arXiv') : arxiv && 'arXiv';
  return [author, place, year].filter(Boolean).join(' · ');
}
