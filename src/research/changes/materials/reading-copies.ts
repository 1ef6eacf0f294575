/*
 * Turns a stored original into text and saves that text as a material derived from it. Reading
 * runs outside `mutate` and only the saving is queued, so other changes can go on meanwhile. The
 * original must be committed before, as the bytes are read back from the object store.
 */
import { failure, messageOf } from '#base/failure';
import type { ReadingCopy } from '#research/document-readers';
import type { ResearchRoom } from '#research/research-room';
import type { Author } from '#view/projected-record';
import { hexOf } from '#yarex4/file-identity';
import { fileOf } from './read-material.ts';
import { type MaterialRoom, type SavedMaterial, saveMaterial } from './save-material.ts';

export interface ReadingOptions {
  /** The paper parser to use: `auto`, `mineru` or `pdfjs`. */
  readonly parser?: string;
  readonly signal?: AbortSignal;
  /** Called with the reason when another parser has to do. */
  readonly onParserFallback?: (note: string) => void;
}

export type ReadingRoom = MaterialRoom &
  Pick<ResearchRoom, 'mutate'> & { readonly paperEnvironment: NodeJS.ProcessEnv };

/** Reads a paper or document and stores its text with it. A failure leaves the original as it is. */
export async function addReadingCopy(
  room: ReadingRoom,
  original: SavedMaterial,
  { author, ...options }: ReadingOptions & { author?: Author },
): Promise<{ warning?: string }> {
  try {
    const copy = await readOriginal(room, original, options);
    if (copy) await room.mutate(() => saveCopy(room, copy, { original, author }));
    return {};
  } catch (error) {
    // An abort reaches the caller as an error; other failures, in reading or in saving, become a
    // warning.
    if (options.signal?.aborted) throw error;
    return { warning: `原件已保存，阅读副本未生成：${messageOf(error)}` };
  }
}

/** Larger papers are never held in memory. */
const paperLimitBytes = 200 * 1024 * 1024;

async function readOriginal(
  { readers, objects, paperEnvironment: environment }: ReadingRoom,
  { material, kind }: SavedMaterial,
  { parser, signal, onParserFallback: onFallback }: ReadingOptions,
): Promise<ReadingCopy | null> {
  const file = fileOf(material);
  // Nothing to read is no failure: the caller gets neither copy nor warning.
  if (!kind || !file || file.size > paperLimitBytes) return null;
  // A PDF is recognized even without readers, so it gets this far and ends in a warning.
  if (!readers) throw failure('U_READERS', '没有可用的文档阅读器。');
  const bytes = await objects.read(hexOf(file.digest));
  return kind === 'pdf'
    ? readers.readPaper(bytes, { environment, parser, signal, onFallback })
    : readers.readOffice(bytes, { kind, name: material.body.title, signal });
}

function saveCopy(
  room: MaterialRoom,
  { text, structure, derivation }: ReadingCopy,
  { original, author }: { original: SavedMaterial; author?: Author },
): Promise<SavedMaterial> {
  // The whole title is kept, so `a.pdf` gives `a.pdf.md`. With `derivedFrom` set, `saveMaterial`
  // puts the text into the parsed folder of the original and leaves a slash in the name alone.
  const copy = {
    name: `${original.material.body.title}.md`,
    bytes: Buffer.from(text),
    mediaType: 'text/markdown',
    derivedFrom: original.record,
    derivation,
    readingStructure: structure,
  };
  return saveMaterial(room, copy, author);
}
