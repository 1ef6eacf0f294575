import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

/** Size and SHA-256 (64 lower-case hex digits) of a file or of bytes. */
export interface ByteIdentity {
  readonly byteSize: number;
  readonly sha256: string;
}

export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** Reads the file as a stream: it may be larger than memory. */
export async function digestFile(file: string): Promise<ByteIdentity> {
  const hash = createHash('sha256');
  let byteSize = 0;
  for await (const chunk of createReadStream(file, { highWaterMark: 1 << 20 })) {
    hash.update(chunk);
    byteSize += chunk.length;
  }
  return { byteSize, sha256: hash.digest('hex') };
}
