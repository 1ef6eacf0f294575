/*
 * Sniffs a file or bytes, picks a place and a media type from the result, and archives it under
 * the key `content`. The kind is returned as well, so that the caller can later choose a reader
 * without sniffing again.
 */
import { extname } from 'node:path';
import type { DocumentReaders } from '#research/document-readers';
import { archive } from '#research/files/archive';
import type { ResearchRoom } from '#research/research-room';
import type { MaterialPart } from './material-part.ts';
import { mediaTypeOf } from './media-type.ts';
import { placeOfFile } from './places.ts';
import { type ReadableKind, readableKind } from './readable-kind.ts';

export interface FileOptions {
  readonly name: string;
  readonly mediaType?: string;
  readonly isFromWeb: boolean;
  /** Where it has to go, even when it lies in the workspace already. */
  readonly preferredPath?: string;
}

/** Takes a file or bytes into the workspace, and tells what a reader could make of them. */
export async function archiveFile(
  room: Pick<ResearchRoom, 'objects'> & { readonly readers: DocumentReaders | null },
  source: string | Uint8Array,
  { name, mediaType: declared, isFromWeb, preferredPath }: FileOptions,
): Promise<MaterialPart & { readonly kind: ReadableKind | null }> {
  const path = typeof source === 'string' ? source : '';
  const kind = await readableKind(source, room.readers);
  // One sign is enough, so a damaged `no.PDF` still goes to `papers`.
  const isPaper = kind === 'pdf' || declared === 'application/pdf' || /\.pdf$/i.test(name);
  const isCapture = isFromWeb && !path;
  // Bytes of no known kind have no extension to offer, and their name is then used as it is.
  const extension = kind ? `.${kind}` : extname(path);
  const place = preferredPath
    ? { preferredPath }
    : placeOfFile(name, { isPaper, isCapture, extension });
  // The path goes first because the name may be a bare title: `数据` from `given.csv` still becomes
  // `text/csv`.
  const mediaType = mediaTypeOf(path || name, { declared, kind });
  const target = await archive(room, source, { ...place, mediaType });
  return {
    refs: [{ key: 'content', rel: 'content', target }],
    body: { content: 'content' },
    kind,
  };
}
