import { decodeText } from '#view/text';

export interface TextPreview {
  readonly path: string;
  /** Of the whole file, however little of it is shown. */
  readonly byteSize: number;
  readonly truncated: boolean;
  readonly binary: boolean;
  readonly content: string | null;
}

/** The beginning of a file as text; of a table there is more, since its last rows matter, too. */
export function preview(path: string, bytes: Uint8Array): TextPreview {
  const limit = /\.[ct]sv$/i.test(path) ? 2 * 1024 * 1024 : 256 * 1024;
  const truncated = bytes.length > limit;
  const content = decodeText(bytes.subarray(0, limit), { truncated });
  return { path, byteSize: bytes.length, truncated, binary: content === null, content };
}
