import type { MaterialBody } from '#yarex4/types';

export type OfficeKind = 'docx' | 'xlsx' | 'pptx';

/** The text of a paper or document, page by page; every page begins with `<!-- page N -->`. */
export interface ReadingCopy {
  readonly text: string;
  /** How it was made, without the inputs, which only the record knows. */
  readonly derivation: Omit<NonNullable<MaterialBody['derivation']>, 'inputs'> & {
    readonly pages?: number;
    readonly [member: string]: unknown;
  };
  /** A JSON file with the paper's structure, stored beside the text. */
  readonly structure?: Uint8Array;
}

/** Who makes reading copies of papers and documents: the host hands them in. */
export interface DocumentReaders {
  readPaper(bytes: Uint8Array, options: PaperReadingOptions): Promise<ReadingCopy>;
  readOffice(
    bytes: Uint8Array,
    options: { kind: OfficeKind; name: string; signal?: AbortSignal },
  ): Promise<ReadingCopy>;
  /** The kind of an Office package, told from what it holds. */
  sniffOfficeKind(bytes: Uint8Array): Promise<OfficeKind | null>;
}

export interface PaperReadingOptions {
  readonly environment: NodeJS.ProcessEnv;
  /** `auto`, `mineru` or `pdfjs`; the environment decides when absent. */
  readonly parser?: string;
  readonly signal?: AbortSignal;
  readonly onFallback?: (note: string) => void;
}
