import { lstat, readFile } from 'node:fs/promises';
import { failure } from '#base/failure';
import { digestFile, sha256 } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { digestPattern } from './format.ts';
import type { FileIdentity } from './types.ts';

/** The largest file that git keeps itself; beyond it only Git LFS does. */
export const inlineGitFileLimitBytes = 256 * 1024;

/** No Git LFS pointer is larger. */
export const pointerLimitBytes = 4096;

export type Comparison = 'same' | 'pointer' | 'different';

type Content = Pick<FileIdentity, 'digest' | 'size'>;

export async function identity(file: string): Promise<FileIdentity> {
  const { byteSize: size, sha256 } = await digestFile(file);
  if (!Number.isSafeInteger(size)) {
    throw failure('L_RESOURCE_LIMIT', '文件大小超过安全整数范围。');
  }
  return { kind: 'file', digest: `sha256:${sha256}`, size };
}

export function identityOfBytes(bytes: Uint8Array): FileIdentity {
  return { kind: 'file', digest: `sha256:${sha256(bytes)}`, size: bytes.length };
}

/** The 64 digits after `sha256:`, which name the file in every store. */
export function hexOf(digest: string): string {
  return digest.slice('sha256:'.length);
}

export function matches(a: Content, b: Content): boolean {
  return a.size === b.size && a.digest === b.digest;
}

/** What lies at a path: the wanted content, its Git LFS pointer, another file, or no file. */
export async function compareFile(file: string, wanted: Content): Promise<Comparison | 'missing'> {
  const entry = await lstat(file).catch(nothingIfMissing);
  if (!entry?.isFile()) return 'missing';
  if (entry.size <= pointerLimitBytes) return compareBytes(await readFile(file), wanted);
  const same = entry.size === wanted.size && matches(await identity(file), wanted);
  return same ? 'same' : 'different';
}

export function compareBytes(bytes: Uint8Array, wanted: Content): Comparison {
  if (bytes.length === wanted.size && matches(identityOfBytes(bytes), wanted)) return 'same';
  const pointer = lfsPointer(bytes);
  return pointer && matches(pointer, wanted) ? 'pointer' : 'different';
}

/** The content that a Git LFS pointer file stands for; null for any other file. */
export function lfsPointer(bytes: Uint8Array): Content | null {
  if (bytes.length > pointerLimitBytes) return null;
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
  const [version, ...lines] = text.trimEnd().split('\n');
  const after = (key: string) => lines.find((line) => line.startsWith(key))?.slice(key.length);
  const digest = after('oid ') ?? '';
  const size = after('size ') ?? '';
  const valid =
    version === 'version https://git-lfs.github.com/spec/v1' &&
    digestPattern.test(digest) &&
    /^(?:0|[1-9][0-9]*)$/.test(size) &&
    Number.isSafeInteger(Number(size));
  return valid ? { digest, size: Number(size) } : null;
}
