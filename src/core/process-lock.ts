import { randomUUID } from 'node:crypto';
import { link, mkdir, readFile, realpath, rm, stat } from 'node:fs/promises';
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

/**
 * Takes the lock and returns what gives it back. While another process holds it this fails with
 * `E_LOCKED` and the `holder`; `what` names the locked thing in the messages.
 */
export async function holdLock(file: string, what: string): Promise<() => Promise<void>> {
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
      await removeStale(file, { what, here: holder.owner });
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
    await link(temporary, file);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Fails with `E_LOCKED` when the lock is not stale. */
async function removeStale(file: string, { what, here }: { what: string; here: Owner }) {
  const found = await readLock(file);
  if (found === null) return; // given back a moment ago
  const holder: Holder = JSON.parse(found);
  if (isAlive(holder.pid) && (await isSameFolder(holder, here))) {
    const { pid, since, kind = null } = holder;
    throw failure('E_LOCKED', `${what}正被进程 ${pid} 使用（自 ${since}）。`, {
      holder: { pid, since, kind },
    });
  }
  // Many may find the same stale lock at once. Whoever removed it unasked could hit the new lock
  // of one that was faster, so the right to remove it is a lock of its own.
  const giveBack = await holdLock(`${file}.takeover`, what).catch((error) => {
    throw codeOf(error) === 'E_LOCKED' ? lostRace(what) : error;
  });
  try {
    if ((await readLock(file)) === found) await rm(file, { force: true });
  } finally {
    await giveBack();
  }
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
  if (found !== null && JSON.parse(found).token === token) await rm(file, { force: true });
}

function readLock(file: string): Promise<string | null> {
  return readFile(file, 'utf8').catch(nothingIfMissing);
}

async function readOwner(folder: string): Promise<Owner> {
  const directory = await realpath(folder);
  const { dev, ino } = await stat(directory);
  return { directory, device: dev, inode: ino, host: hostname() };
}
