import { lstat, open, readFile } from 'node:fs/promises';
import type { DocumentReaders, OfficeKind } from '#research/document-readers';
import { isPdf } from '#rules/file-kinds';

export type ReadableKind = 'pdf' | OfficeKind;

/** Larger Office packages are never unpacked. */
const packageLimitBytes = 128 * 1024 * 1024;

/** What the readers could make of a file, told from what it holds; null when they read no such file. */
export async function readableKind(
  source: string | Uint8Array,
  readers: DocumentReaders | null,
): Promise<ReadableKind | null> {
  const { size, head } = typeof source === 'string' ? await readHead(source) : headOf(source);
  if (isPdf(head)) return 'pdf';
  if (!readers || !isPackage(head) || size > packageLimitBytes) return null;
  return readers.sniffOfficeKind(typeof source === 'string' ? await readFile(source) : source);
}

interface Head {
  readonly size: number;
  readonly head: Uint8Array;
}

const headBytes = 8;

function headOf(bytes: Uint8Array): Head {
  return { size: bytes.length, head: bytes.subarray(0, headBytes) };
}

async function readHead(file: string): Promise<Head> {
  const entry = await lstat(file);
  if (!entry.isFile()) return { size: 0, head: new Uint8Array() }; // a pipe would never end
  const handle = await open(file);
  try {
    const { bytesRead, buffer } = await handle.read(Buffer.alloc(headBytes));
    return { size: entry.size, head: buffer.subarray(0, bytesRead) };
  } finally {
    await handle.close();
  }
}

/** Whether a file begins as a ZIP archive does, which every Office package is. */
function isPackage(head: Uint8Array): boolean {
  return [0x50, 0x4b, 0x03, 0x04].every((byte, index) => head[index] === byte);
}
