/** Text made ready once, so that a query only has to look for words in it. */
export interface SearchText {
  readonly text: string;
  /** `text` in lower case, as the terms are. */
  readonly lower: string;
}

export function searchTerms(query: string | null | undefined): string[] {
  return (query ?? '').toLowerCase().split(/\s+/).filter(Boolean);
}

/** 0 unless every term occurs; a title, in lower case, counts more than what stands below it. */
export function score(
  terms: readonly string[],
  { head = '', lower }: Pick<SearchText, 'lower'> & { head?: string },
): number {
  let total = 0;
  for (const term of terms) {
    if (head.includes(term)) total += 3;
    else if (lower.includes(term)) total += 1;
    else return 0;
  }
  return total;
}

export function toSearchText(parts: readonly (string | null | undefined)[]): SearchText {
  const text = readable(parts.filter(Boolean).join('\n')).replace(/\s+/g, ' ').trim();
  return { text, lower: text.toLowerCase() };
}

/** What a reader sees of Markdown: neither marks nor addresses nor digests. */
export function readable(markdown: string | null | undefined): string {
  return (markdown ?? '')
    .replace(/!?\[([^[\]]*)\]\((?:[^()]|\([^()]*\))*\)/g, '$1')
    .replace(/\b(?:qel|yarex):[\w/.~-]*/g, '')
    .replace(/\[?(?<![\w=])[\w=]*[0-9a-f]{16}\b\]?/g, '')
    .replace(/[`*~#>|$]/g, '')
    .replace(/(?<![\p{L}\p{N}_])_+|(?<!_)_+(?![\p{L}\p{N}_])/gu, '') // those of `final_loss` stay
    .replace(/[(（]\s*[)）]/g, '');
}

/** The text around the first hit. */
export function excerpt(
  { text, lower }: SearchText,
  terms: readonly string[],
  { width = 72 }: { width?: number } = {},
): string {
  const hits = terms.map((term) => lower.indexOf(term)).filter((at) => at >= 0);
  const start = hits.length > 0 ? Math.max(0, Math.min(...hits) - Math.floor(width / 3)) : 0;
  const end = start + width;
  const halves = /^[\udc00-\udfff]|[\ud800-\udbff]$/g; // of characters that the cut went through
  const shown = text.slice(start, end).replace(halves, '');
  return `${start > 0 ? '…' : ''}${shown}${end < text.length ? '…' : ''}`;
}

export function snippet(
  text: string,
  terms: readonly string[],
  options?: { width?: number },
): string {
  return excerpt(toSearchText([text]), terms, options);
}
