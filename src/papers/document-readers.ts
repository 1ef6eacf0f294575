/*
 * Offers the host one object for reading papers and Office documents. Both go through a single
 * `ThreadedReader` that the whole module shares and `stop` ends, while sniffing works on the bytes
 * directly.
 */
import type { DocumentReaders, PaperReadingOptions, ReadingCopy } from '#research/document-readers';
import { findOfficeKind } from './office-kind.ts';
import { ThreadedReader } from './threaded-reader.ts';

const reader = new ThreadedReader();

/** What the host reads papers and documents with, and stops before it ends. */
export const documentReaders: DocumentReaders & { stop(): Promise<void> } = {
  readPaper,
  readOffice: (bytes, { kind, signal }) => reader.read({ kind, bytes }, { signal }),
  sniffOfficeKind: async (bytes) => findOfficeKind(bytes),
  stop: () => reader.stop(),
};

async function readPaper(
  bytes: Uint8Array,
  { environment, parser, signal, onFallback }: PaperReadingOptions,
): Promise<ReadingCopy> {
  const { text, derivation } = await reader.read({ kind: 'pdf', bytes }, { signal });
  // A `parser` given by the caller goes before the environment.
  if ((parser ?? environment.SYLVENT_PAPER_PARSER) !== 'mineru') return { text, derivation };
  const note = 'MinerU 本机运行环境未安装；已退回 PDF.js 文字层。';
  onFallback?.(note);
  // Keeps at most 50 issues with the note always among them: of 60, the first 49 stay and the note
  // follows.
  const issues = [...(derivation.issues ?? []).slice(0, 49), note];
  return { text, derivation: { ...derivation, issues } };
}
