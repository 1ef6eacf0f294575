export interface PaperIdentifier {
  readonly kind: 'arxiv' | 'doi';
  /** An arXiv number without version, or a DOI in lower case. */
  readonly value: string;
}

/** Finds the arXiv number or the DOI in any text or link. */
export function parsePaperIdentifier(input: unknown): PaperIdentifier | null {
  if (typeof input !== 'string') return null;
  const text = input.trim().replace(/^<|>$/g, '');
  for (const form of arxivForms) {
    const number = form.exec(text)?.[1];
    if (number) return { kind: 'arxiv', value: number };
  }
  const doi = /10\.\d{4,9}\/[^\s"<>]*[^\s"<>.,;]/.exec(text);
  return doi && { kind: 'doi', value: doi[0].toLowerCase() };
}

const arxivForms = [
  /^(?:arxiv:)?(\d{4}\.\d{4,5})(?:v\d+)?$/i,
  /arxiv\.org\/(?:abs|pdf)\/(\d{4}\.\d{4,5})/i,
  /10\.48550\/arxiv\.(\d{4}\.\d{4,5})/i,
];
