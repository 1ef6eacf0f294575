import type { Dirent } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue } from '#base/serial-queue';
import { identity, matches } from '#yarex4/file-identity';
import { skippedFolders } from '#yarex4/skipped-folders';
import type { FileIdentity } from '#yarex4/types';

export type ScanWorkspace = (
  wanted: FileIdentity,
) => Promise<{ file: string; path: string } | null>;

/**
 * Finds the first file of a workspace with the wanted content, wherever it lies. Many callers share
 * one walk through the folders, but never one that began before they asked: it may have passed by
 * the place where their file lies now.
 */
export function createWorkspaceScan(directory: string): ScanWorkspace {
  const enqueue = createSerialQueue();
  let next: { sizes: Set<number>; paths: Promise<Map<number, string[]>> } | null = null;

  function planWalk() {
    const sizes = new Set<number>();
    const paths = enqueue(() => {
      next = null;
      return findPathsBySize(directory, sizes);
    });
    return { sizes, paths };
  }

  return async function scanWorkspaceByIdentity(wanted) {
    next ??= planWalk();
    next.sizes.add(wanted.size);
    for (const path of (await next.paths).get(wanted.size) ?? []) {
      const file = join(directory, path);
      const found = await identity(file).catch(() => null); // it has gone, or is not ours to read
      if (found && matches(found, wanted)) return { file, path };
    }
    return null;
  };
}

async function findPathsBySize(directory: string, sizes: ReadonlySet<number>) {
  const paths = new Map(Array.from(sizes, (size) => [size, [] as string[]]));
  for await (const { path, size } of walkFiles(directory)) paths.get(size)?.push(path);
  return paths;
}

async function* walkFiles(
  directory: string,
  folder = '',
): AsyncGenerator<{ path: string; size: number }> {
  for await (const entries of listFolder(join(directory, folder))) {
    const sizes = await Promise.all(
      entries.map((entry) =>
        entry.isFile() ? findSize(join(entry.parentPath, entry.name)) : null,
      ),
    );
    for (const [index, entry] of entries.entries()) {
      const path = folder + entry.name;
      const size = sizes[index] ?? null;
      if (size !== null) yield { path, size };
      else if (entry.isDirectory()) yield* walkFiles(directory, `${path}/`);
    }
  }
}

/** In portions, so that a folder of a million files neither stalls the others nor fills memory. */
async function* listFolder(folder: string): AsyncGenerator<Dirent[]> {
  const portion = 128;
  let entries: Dirent[] = [];
  try {
    for await (const entry of await opendir(folder, { bufferSize: portion })) {
      if (isSkipped(entry)) continue;
      entries.push(entry);
      if (entries.length < portion) continue;
      yield entries;
      entries = [];
    }
  } catch {
    // a folder that cannot be listed holds nothing for us
  }
  yield entries;
}

/** A name with a backslash cannot stand in a record. */
function isSkipped(entry: Dirent): boolean {
  const { name } = entry;
  return (
    name === '.DS_Store' || name.includes('\\') || (entry.isDirectory() && skippedFolders.has(name))
  );
}

async function findSize(file: string): Promise<number | null> {
  try {
    return (await lstat(file)).size;
  } catch {
    return null; // it has gone since its folder was listed
  }
}
