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
  const doi = doiForm.exec(text)?.[0].replace(/[.,;]+$/, '');
  return doi ? { kind: 'doi', value: doi.toLowerCase() } : null;
}

const arxivForms = [
  /^(?:arxiv:)?(\d{4}\.\d{4,5})(?:v\d+)?$/i,
  /arxiv\.org\/(?:abs|pdf)\/(\d{4}\.\d{4,5})/i,
  /10\.48550\/arxiv\.(\d{4}\.\d{4,5})/i,
];

/** Chinese text goes on behind a DOI without a blank. */
const doiForm = /10\.\d{4,9}\/[^\s"<>\u3000-\u9fff\uff00-\uffef]+/;
