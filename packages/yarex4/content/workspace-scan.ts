import type { Dirent } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { readStats } from '#system/read-stats';
import { skippedFolders } from '#yarex4/skipped-folders';
import type { Visit } from './size-index.ts';

/** Visits every file of a workspace by its path, in the order in which the folders list them. */
export async function visitFiles(directory: string, visit: Visit): Promise<void> {
  const visitFolder = async (folder: string) => {
    for await (const entries of listFolder(join(directory, folder))) {
      const sizes = await Promise.all(
        entries.map((entry) =>
          entry.isFile() ? findSize(join(entry.parentPath, entry.name)) : null,
        ),
      );
      for (const [index, entry] of entries.entries()) {
        const path = folder + entry.name;
        const size = sizes[index] ?? null;
        if (size !== null) visit(path, size);
        else if (entry.isDirectory()) await visitFolder(`${path}/`);
      }
    }
  };
  await visitFolder('');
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
    return (await readStats(file)).size;
  } catch {
    return null; // it has gone since its folder was listed
  }
}
