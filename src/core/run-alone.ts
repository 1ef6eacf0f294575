import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf } from '#base/failure';
import { createKeyedQueue } from '#base/keyed-queue';
import { holdLock } from './process-lock.ts';

const retries = 100;
const pauseMs = 20;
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
      return await task();
    } finally {
      await release();
    }
  });
}

async function waitForLock(file: string, what: string): Promise<() => Promise<void>> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await holdLock(file, what);
    } catch (error) {
      if (!taken.includes(codeOf(error)) || attempt === retries) throw error;
      await sleep(pauseMs);
    }
  }
}

const taken: readonly unknown[] = ['E_LOCKED', 'E_LOCK_RACE'];
