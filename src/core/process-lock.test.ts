/*
 * Tries holdLock on real folders under a temporary home, with child processes as rivals that take
 * and give back locks on request. Locks taken through `hold` carry the number of the test process,
 * which is alive, so a second `hold` on the same folder is refused. States that a crash, a copy or
 * an older version leaves behind are written by hand as lock files. After each test the children
 * are ended first and the home is removed after that.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cp,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { holdLock } from './process-lock.ts';

// With `spy` the functions keep their real behaviour, yet a single test can make `link` fail, also
// for the module under test.
vi.mock('node:fs/promises', { spy: true });

let home: string;
let project: string;
let lock: string;
const children: ChildProcess[] = [];

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'process-lock-'));
  project = join(home, 'project');
  // Neither folder exists yet: holdLock makes them, and tests that write a lock by hand go through
  // writeLock.
  lock = join(project, '.sylvent', 'host.lock');
});

afterEach(async () => {
  // `splice(0)` empties the shared list, so the next test starts without these children. Their
  // exit is awaited because a living one could still write into the home while it is removed.
  await Promise.all(children.splice(0).map(end));
  await rm(home, { recursive: true });
});

const what = '这个研究仓库';
const hold = (file = lock) => holdLock(file, what);
const readHolder = async () => JSON.parse(await readFile(lock, 'utf8'));

describe('a project that another process has open', () => {
  test('is refused with the holder, also under another name, until it is closed', async () => {
    const other = startTaker();
    expect(await take(other)).toBe('held');
    const { pid, since, kind } = await readHolder();
    expect({ pid, kind }).toEqual({ pid: other.pid, kind: 'cli' });
    const refusal = {
      code: 'E_LOCKED',
      message: `这个研究仓库正被进程 ${pid} 使用（自 ${since}）。`,
      holder: { pid, since, kind },
    };
    await expect(hold()).rejects.toMatchObject(refusal);

    await symlink(project, join(home, 'link'));
    await expect(hold(join(home, 'link/.sylvent/host.lock'))).rejects.toMatchObject(refusal);
    // The path recorded in the lock is now outdated, but a rename keeps device and inode, and
    // those are compared wherever the file system numbers its files.
    await rename(project, join(home, 'renamed'));
    await expect(hold(join(home, 'renamed/.sylvent/host.lock'))).rejects.toMatchObject(refusal);
  });

  test('is free once that process was killed', async () => {
    const other = startTaker();
    await take(other);
    await end(other);
    const release = await hold();
    expect((await readHolder()).pid).toBe(process.pid);
    await release();
    // A second release finds no file and does nothing. The empty folder afterwards shows that no
    // temporary or takeover file stayed behind either.
    await release();
    expect(await readdir(join(project, '.sylvent'))).toEqual([]);
  });

  test('is free in a copy of its folder', async () => {
    await take(startTaker());
    // The copied lock names a living process, but the copy is a folder with another inode, so the
    // lock does not count there. The original stays held.
    await cp(project, join(home, 'copy'), { recursive: true });
    await hold(join(home, 'copy/.sylvent/host.lock'));
    await expect(hold()).rejects.toMatchObject({ code: 'E_LOCKED' });
  });
});

test('of many that find one stale lock at the same moment, exactly one gets it', async () => {
  const takers = Array.from({ length: 8 }, startTaker);
  const stale = JSON.stringify({ pid: 0, since: '2020-01-01T00:00:00.000Z' });
  await mkdir(join(project, '.sylvent'), { recursive: true });
  // Who wins is a matter of timing, so the race is run many times with the same eight processes.
  for (let round = 0; round < 40; round++) {
    await writeFile(lock, stale);
    const answers = await Promise.all(takers.map(take));
    // The losers answer with the message of their error, whether they met a held lock or lost the
    // race; neither text is `held`.
    expect(answers.filter((answer) => answer === 'held')).toHaveLength(1);
    expect((await readHolder()).pid).toBe(takers[answers.indexOf('held')]?.pid);
    // Losers are asked too: their release does nothing, so only the winner's removes the file
    // before the next round writes a stale one.
    await Promise.all(takers.map(giveBack));
  }
  expect(await readdir(join(project, '.sylvent'))).toEqual([]);
});

test('a process killed while it took over a stale lock does not keep it from the next', async () => {
  await writeLock('{"pid":0}');
  // The right to take over is itself taken with holdLock, so a dead holder is replaced there by
  // the same rules, with a lock at `.takeover.takeover` for the moment of removal.
  await writeFile(`${lock}.takeover`, '{"pid":0}');
  await (await hold())();
  expect(await readdir(join(project, '.sylvent'))).toEqual([]);
});

describe('a lock file that was found', () => {
  const alive = { pid: process.pid, kind: 'desktop' };
  // The process is alive in all rows but the last, so the other fields decide. Without an owner
  // the birth of the folder is compared with `since`: a folder born more than a second later must
  // be a copy, so 2020 gives `free` and 2999 gives `held`. Without a time the comparison is with
  // NaN, which is false, and the lock counts as held.
  test.each([
    ['of another computer', { ...alive, owner: { host: `not-${hostname()}` } }, 'free'],
    ['of an older version', { ...alive, since: '2999-01-01T00:00:00.000Z' }, 'held'],
    ['of an older version, older than the folder', { ...alive, since: '2020-01-01' }, 'free'],
    ['of an older version, without a time', alive, 'held'],
    ['without a process', { since: '2999-01-01T00:00:00.000Z' }, 'free'],
  ])('%s', async (_, holder, expected) => {
    await writeLock(JSON.stringify(holder));
    const result = await hold().then(
      () => 'free',
      (error) => (error.code === 'E_LOCKED' ? 'held' : error),
    );
    expect(result).toBe(expected);
  });

  // The limit is 60,000 ms. Below it an empty file may still be filled by its holder; above it the
  // file is read as a lock without a process and removed.
  test.each([
    [59_000, 'E_LOCK_RACE'],
    [61_000, 'free'],
  ])(
    'empty for %i ms: on disks without links its holder may still write it',
    async (age, expected) => {
      await writeLock('');
      // The age is taken from the modification time, so the file is dated back instead of waiting
      // a minute.
      await utimes(lock, new Date(), new Date(Date.now() - age));
      const result = await hold().then(
        () => 'free',
        (error) => error.code,
      );
      expect(result).toBe(expected);
    },
  );

  test('older than a task can take is free, whoever has the number of its process now', async () => {
    await hold();
    // Only `since` changes; process and folder still match. Without a limit that holds the lock
    // however old it is, and with 60 seconds it is outdated.
    await writeLock(JSON.stringify({ ...(await readHolder()), since: '2020-01-01' }));
    await expect(hold()).rejects.toMatchObject({ code: 'E_LOCKED' });
    await holdLock(lock, what, { maxAgeMs: 60_000 });
  });

  test('damaged, stays untouched and is reported', async () => {
    await writeLock('{"pid":');
    // The text is not empty, so it is parsed, and that fails before anything is removed.
    await expect(hold()).rejects.toThrow(SyntaxError);
    expect(await readFile(lock, 'utf8')).toBe('{"pid":');
  });
});

test('a disk without links has locks as well', async () => {
  // Any failure of `link` but EEXIST leads to an exclusive copy, which also refuses to replace an
  // existing lock.
  vi.mocked(link).mockRejectedValue(Object.assign(new Error(), { code: 'EPERM' }));
  const release = await hold();
  await expect(hold()).rejects.toMatchObject({ code: 'E_LOCKED', holder: { pid: process.pid } });
  await release();
  expect(await readdir(join(project, '.sylvent'))).toEqual([]);
  vi.mocked(link).mockReset();
});

test('the old holder does not give back the lock of the one that took over', async () => {
  const release = await hold();
  // Release removes the file only if the token in it is its own.
  await writeLock('{"token":"another"}');
  await release();
  expect(await readHolder()).toEqual({ token: 'another' });
});

async function writeLock(text: string): Promise<void> {
  await mkdir(join(project, '.sylvent'), { recursive: true });
  await writeFile(lock, text);
}

/** A process that takes the lock of the file it is sent, and gives it back on an empty message. */
function startTaker(): ChildProcess {
  // The child keeps its release function between messages. A failed attempt replaces it with one
  // that does nothing, so an empty message is answered with `given back` in either case.
  const program = `
    import { holdLock } from '#core/process-lock';
    let release = async () => {};
    process.on('message', async (file) => {
      if (!file) return process.send((await release()) ?? 'given back');
      try {
        release = await holdLock(file, '');
        process.send('held');
      } catch (error) {
        release = async () => {};
        process.send(error.message);
      }
    });`;
  // The `ipc` channel carries the messages both ways, and listening on it keeps the child running
  // between them.
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  children.push(child);
  return child;
}

const take = (child: ChildProcess) => ask(child, lock);
const giveBack = (child: ChildProcess) => ask(child, '');

/**
 * Takes the next message as the answer, so a child may be asked only one thing at a time.
 */
async function ask(child: ChildProcess, message: string): Promise<string> {
  child.send(message);
  const [answer] = await once(child, 'message');
  return answer;
}

async function end(child: ChildProcess): Promise<void> {
  // A child that has ended emits no second `exit`, and waiting for one would hang. After a signal
  // `exitCode` stays null, hence the look at both.
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}
