import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { preview, type TextPreview } from './preview.ts';

/** More than any preview shows, so that it can tell whether it shows everything. */
const readBytes = 2 * 1024 * 1024 + 1;

/** The beginning of a file on disk, of which no more is read than that. */
export async function previewFile(path: string, file: string): Promise<TextPreview> {
  const start = await buffer(createReadStream(file, { end: readBytes - 1 }));
  return { ...preview(path, start), byteSize: (await stat(file)).size };
}
