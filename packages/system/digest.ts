import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';

/** Size and SHA-256 (64 lower-case hex digits) of a file or of bytes. */
export interface ByteIdentity {
  readonly byteSize: number;
  readonly sha256: string;
}

export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** Reads the file piece by piece: it may be larger than memory. */
export async function digestFile(file: string): Promise<ByteIdentity> {
  const hash = createHash('sha256');
  const handle = await open(file);
  try {
    const piece = Buffer.allocUnsafe(64 * 1024); // most files are small, and there may be thousands
    let byteSize = 0;
    for (;;) {
      const { bytesRead } = await handle.read(piece);
      if (bytesRead === 0) return { byteSize, sha256: hash.digest('hex') };
      hash.update(piece.subarray(0, bytesRead));
      byteSize += bytesRead;
    }
  } finally {
    await handle.close();
  }
}
