import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, lstat, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type ByteIdentity, digestFile } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { runProgram } from '#system/run-program';
import { syncFile, writeAtomic } from '#system/write-file';

export { type ByteIdentity, digestFile, sha256 } from '#system/digest';
export { writeAtomic } from '#system/write-file';
export { resolveUnpackedPath } from './launch.ts';
export { holdLock } from './process-lock.ts';

/** A whole SHA-256: the name of every file in a store that names files by their content. */
export const hashPattern = /^[0-9a-f]{64}$/;

/** Where a store keeps the file of a hash: in a folder named by its first two digits. */
export function shardPath(directory: string, hash: string, suffix = ''): string {
  return join(directory, hash.slice(0, 2), hash + suffix);
}

/** The hashes that a store holds, in the order in which the file system lists them. */
export async function listShards(directory: string, suffix = ''): Promise<string[]> {
  const hashes: string[] = [];
  for (const shard of await listFolders(directory)) {
    if (!/^[0-9a-f]{2}$/.test(shard)) continue;
    for (const name of await readdir(join(directory, shard))) {
      const hash = name.endsWith(suffix) ? name.slice(0, name.length - suffix.length) : '';
      if (hashPattern.test(hash) && hash.startsWith(shard)) hashes.push(hash);
    }
  }
  return hashes;
}

async function listFolders(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch(nothingIfMissing);
  return (entries ?? []).filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

/** False when the file is there already: its name is the hash of its content, so nothing differs. */
export async function writeOnce(file: string, data: string | Uint8Array): Promise<boolean> {
  if (await exists(file)) return false;
  await writeAtomic(file, data, 0o444);
  return true;
}

/**
 * Copies a file to the place that `targetFor` names for its content, read-only.
 * The staging folder lies on the file system of the targets.
 */
export async function adoptFile(
  source: string,
  { staging, targetFor }: { staging: string; targetFor: (identity: ByteIdentity) => string },
): Promise<ByteIdentity> {
  await mkdir(staging, { recursive: true });
  const staged = join(staging, `.incoming.${randomUUID()}.tmp`);
  try {
    await cloneFile(source, staged);
    const identity = await digestFile(staged); // of the copy: the source may be changing
    const target = targetFor(identity);
    if (!(await exists(target))) {
      await mkdir(dirname(target), { recursive: true });
      await chmod(staged, 0o600); // the source may be read-only
      await syncFile(staged);
      await chmod(staged, 0o444);
      await rename(staged, target);
    }
    return identity;
  } finally {
    await rm(staged, { force: true });
  }
}

const cloneThresholdBytes = 1024 * 1024;

/** Copies a file without taking space where the file system can share it until one side changes. */
export async function cloneFile(source: string, target: string): Promise<void> {
  // Node.js does not clone on macOS, the system's own program does
  if (process.platform === 'darwin' && (await lstat(source)).size >= cloneThresholdBytes) {
    try {
      await runProgram('/bin/cp', ['-c', source, target]);
      return;
    } catch {
      // the ordinary copy below works on every file system, or says what is wrong
    }
  }
  await copyFile(source, target, constants.COPYFILE_FICLONE);
}

/** Whether anything has this name, be it a link that leads nowhere. */
export async function exists(path: string): Promise<boolean> {
  return (await lstat(path).catch(nothingIfMissing)) !== null;
}
