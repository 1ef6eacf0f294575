import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf } from '#base/failure';
import { createKeyedQueue } from '#base/keyed-queue';
import { holdLock } from './process-lock.ts';

const retries = 100;
const pauseMs = 20;
const maxAgeMs = 60_000; // far beyond any task that runs alone
const queue = createKeyedQueue();

/**
 * Runs a task that reads a file, changes it and writes it back, while no other such task runs, in
 * this process or another. `what` names the file in messages. The task must be short and may not
 * ask for the same file again.
 */
export function runAlone<Result>(
  file: string,
  { what, task }: { what: string; task: () => Promise<Result> },
): Promise<Result> {
  return queue(file, async () => {
    const release = await waitForLock(`${file}.lock`, what);
    try {
      await removeUnfinished(file);
      return await task();
    } finally {
      await release();
    }
  });
}

async function waitForLock(file: string, what: string): Promise<() => Promise<void>> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await holdLock(file, what, { maxAgeMs });
    } catch (error) {
      if (!taken.includes(codeOf(error)) || attempt === retries) throw error;
      await sleep(pauseMs);
    }
  }
}

const taken: readonly unknown[] = ['E_LOCKED', 'E_LOCK_RACE'];

/** What others left who were killed while they wrote: it can hold secrets that were deleted since. */
async function removeUnfinished(file: string): Promise<void> {
  const temporary = new RegExp(`^\\.${RegExp.escape(basename(file))}\\.[\\da-f-]{36}\\.tmp$`);
  for (const name of await readdir(dirname(file))) {
    if (temporary.test(name)) await rm(join(dirname(file), name), { force: true });
  }
}
