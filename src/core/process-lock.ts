import { randomUUID } from 'node:crypto';
import { constants, copyFile, link, mkdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname } from 'node:path';
import { codeOf, failure } from '#base/failure';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { isAlive } from '#system/process-identity';
import { temporaryPath, writeSynced } from '#system/write-file';
import { holderKind } from './launch.ts';

/** The folder that a lock is bound to: a copy of the folder is free, though the lock came along. */
interface Owner {
  readonly directory: string;
  readonly device: number;
  readonly inode: number;
  readonly host: string;
}

interface Holder {
  readonly pid: number;
  readonly kind?: string | null;
  readonly token?: string;
  readonly since: string;
  /** Missing in locks of older versions. */
  readonly owner?: Owner;
}

/** A killed holder's number can belong to another process by now: who needs moments sets a limit. */
interface Limit {
  readonly maxAgeMs?: number;
}

const momentsMs = 60_000;

/**
 * Takes the lock and returns what gives it back. While another process holds it this fails with
 * `E_LOCKED` and the `holder`; `what` names the locked thing in the messages.
 */
export async function holdLock(
  file: string,
  what: string,
  { maxAgeMs = Number.POSITIVE_INFINITY }: Limit = {},
): Promise<() => Promise<void>> {
  const temporary = temporaryPath(file);
  await mkdir(dirname(file), { recursive: true });
  const holder = {
    pid: process.pid,
    kind: holderKind(),
    token: randomUUID(),
    since: new Date().toISOString(),
    owner: await readOwner(dirname(file)),
  };
  try {
    await writeSynced(temporary, `${JSON.stringify(holder)}\n`, 0o644);
    if (!(await placeLock(temporary, file))) {
      await removeStale(file, { what, here: holder.owner, maxAgeMs });
      if (!(await placeLock(temporary, file))) throw lostRace(what);
    }
  } finally {
    await rm(temporary, { force: true });
  }
  return () => release(file, holder.token);
}

/** False when a lock stands there. A link shows the new one only once it is whole. */
async function placeLock(temporary: string, file: string): Promise<boolean> {
  try {
    await link(temporary, file).catch((error) => {
      if (codeOf(error) === 'EEXIST') throw error;
      return copyFile(temporary, file, constants.COPYFILE_EXCL); // memory sticks know no links
    });
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Fails with `E_LOCKED` when the lock is not stale. */
async function removeStale(
  file: string,
  { what, here, maxAgeMs }: { what: string; here: Owner; maxAgeMs: number },
) {
  const found = await readLock(file);
  if (found === null) return; // given back a moment ago
  if (found === '' && (await isBeingCopied(file))) throw lostRace(what);
  const holder = parseHolder(found);
  const isOutdated = Date.now() - Date.parse(holder.since) > maxAgeMs;
  if (!isOutdated && isAlive(holder.pid) && (await isSameFolder(holder, here))) {
    const { pid, since, kind = null } = holder;
    throw failure('E_LOCKED', `${what}正被进程 ${pid} 使用（自 ${since}）。`, {
      holder: { pid, since, kind },
    });
  }
  // Many may find the same stale lock at once. Whoever removed it unasked could hit the new lock
  // of one that was faster, so the right to remove it is a lock of its own.
  const takeover = holdLock(`${file}.takeover`, what, { maxAgeMs: momentsMs });
  const giveBack = await takeover.catch((error) => {
    throw codeOf(error) === 'E_LOCKED' ? lostRace(what) : error;
  });
  try {
    if ((await readLock(file)) === found) await rm(file, { force: true });
  } finally {
    await giveBack();
  }
}

/** Without links a lock is empty for a moment, and stays so when its holder is killed just then. */
async function isBeingCopied(file: string): Promise<boolean> {
  const found = await stat(file).catch(nothingIfMissing);
  return found !== null && Date.now() - found.mtimeMs < momentsMs;
}

async function isSameFolder({ owner, since }: Holder, here: Owner): Promise<boolean> {
  if (!owner) {
    const { birthtimeMs } = await stat(here.directory);
    return !(birthtimeMs > Date.parse(since) + 1000); // a copy is younger than its lock
  }
  if (owner.host !== here.host) return false;
  return here.inode === 0 // file systems that number nothing
    ? owner.directory === here.directory
    : owner.device === here.device && owner.inode === here.inode;
}

function lostRace(what: string): Error {
  return failure('E_LOCK_RACE', `${what}刚被另一个进程占用。`);
}

async function release(file: string, token: string): Promise<void> {
  const found = await readLock(file);
  if (found !== null && parseHolder(found).token === token) await rm(file, { force: true });
}

function parseHolder(text: string): Holder {
  return JSON.parse(text || '{}');
}

function readLock(file: string): Promise<string | null> {
  return readFile(file, 'utf8').catch(nothingIfMissing);
}

async function readOwner(folder: string): Promise<Owner> {
  const directory = await realpath(folder);
  const { dev, ino } = await stat(directory);
  return { directory, device: dev, inode: ino, host: hostname() };
}
