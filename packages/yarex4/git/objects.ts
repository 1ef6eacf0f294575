/*
 * Reads trees, sizes and contents of git objects by parsing what git prints. Object names from a
 * listing go to `readSizes`, whose map then bounds the buffer of `readBlobs` and cuts the work of
 * `eachBlob` into batches. An object that git reports as missing ends the read with `U_HISTORY`.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { failure } from '#base/failure';
import type { GitProgram } from './program.ts';

/** As `git ls-tree` prints it. */
export interface TreeEntry {
  readonly mode: string;
  readonly type: string;
  readonly oid: string;
  readonly path: string;
}

export interface ObjectSize {
  readonly type: string;
  readonly size: number;
}

export function listTree(git: GitProgram, commit: string, prefix: string): Promise<TreeEntry[]> {
  const args = ['ls-tree', '-r', '-z', '--full-tree', commit, '--', prefix];
  return Array.fromAsync(git.lines(args, { separator: '\0' }), (line) => {
    // Cut at the first tab only, for a path may itself hold spaces or tabs.
    const tab = line.indexOf('\t');
    const [mode = '', type = '', oid = ''] = line.slice(0, tab).split(' ');
    // Frozen because `Git.entries` caches the listing and copies just the array, so callers share
    // these entries.
    return Object.freeze({ mode, type, oid, path: line.slice(tab + 1) });
  });
}

/** One process for all of them. */
export async function readSizes(
  git: GitProgram,
  oids: Iterable<string>,
): Promise<Map<string, ObjectSize>> {
  const wanted = new Set(oids);
  const sizes = new Map<string, ObjectSize>();
  if (wanted.size === 0) return sizes;
  const check = '--batch-check=%(objectname) %(objecttype) %(objectsize)';
  for await (const line of git.lines(['cat-file', check], { input: toLines(wanted) })) {
    const { oid, type, size } = parseHeader(line);
    sizes.set(oid, { type, size });
  }
  return sizes;
}

/** One process for all of them; whoever calls has bounded their sizes. */
export async function readBlobs(
  git: GitProgram,
  oids: Iterable<string>,
  sizes: ReadonlyMap<string, { readonly size: number }>,
): Promise<Map<string, Buffer>> {
  const wanted = new Set(oids);
  const blobs = new Map<string, Buffer>();
  if (wanted.size === 0) return blobs;
  // The 128 leaves room for an object's header and closing newline: blobs of 10 and 20 bytes give
  // 1024 + 138 + 148 = 1310.
  let maxBuffer = 1024;
  for (const oid of wanted) maxBuffer += (sizes.get(oid)?.size ?? 0) + 128;
  const options = { input: toLines(wanted), maxBuffer, encoding: 'buffer' } as const;
  const output = await git.run(['cat-file', '--batch'], options);
  // Contents are cut by size, as they may hold newlines. For a 40-digit hash, `blob` and size 5,
  // the header ends at 47, the bytes are 48 to 52, and the next header starts at 54.
  for (let at = 0; at < output.length; ) {
    const start = output.indexOf('\n', at) + 1;
    const { oid, size } = parseHeader(output.toString('latin1', at, start - 1));
    // A view, not a copy: keeping one blob keeps the whole batch's output in memory.
    blobs.set(oid, output.subarray(start, start + size));
    at = start + size + 1;
  }
  return blobs;
}

/** The same for any number, a part at a time: none is held longer than the caller needs it. */
export async function* eachBlob(
  git: GitProgram,
  sizes: ReadonlyMap<string, { readonly size: number }>,
): AsyncGenerator<readonly [oid: string, bytes: Buffer]> {
  let given = 0;
  for (const batch of batchBySize(sizes)) {
    for (const blob of await readBlobs(git, batch, sizes)) {
      yield blob;
      given += blob[1].length;
      if (given < turnBytes) continue;
      given = 0;
      await nextTurn(); // whoever parses them must not hold up other requests
    }
  }
}

const batchLimitBytes = 32 * 1024 * 1024;
const turnBytes = 1024 * 1024;

function* batchBySize(
  sizes: ReadonlyMap<string, { readonly size: number }>,
): Generator<readonly string[]> {
  let batch: string[] = [];
  let bytes = 0;
  for (const [oid, { size }] of sizes) {
    // Two of 20 MiB go separately, while exactly 32 MiB still fits. A larger blob goes alone; if
    // it comes first, an empty batch precedes it, for which `readBlobs` starts no process.
    if (bytes + size > batchLimitBytes) {
      yield batch;
      batch = [];
      bytes = 0;
    }
    batch.push(oid);
    bytes += size;
  }
  yield batch;
}

function toLines(oids: Iterable<string>): string {
  return `${[...oids].join('\n')}\n`;
}

function parseHeader(line: string): ObjectSize & { oid: string } {
  const [oid = '', type = '', size] = line.split(' ');
  // `size` is still text here, so the `0` of an empty blob passes.
  if (type === 'missing' || !size) throw failure('U_HISTORY', `缺少 Git 对象：${oid}`);
  return { oid, type, size: Number(size) };
}
