/*
 * Tests ProcessTree in two ways. The first group starts real shells whose children try to slip
 * away, lets the tree see them, and checks after `drain` that none is left running. The second
 * puts a fake `ps` on the PATH that prints a table written by the test, so numbers, parents and
 * start times can be chosen freely. There `process.kill` is replaced as well, because the invented
 * numbers could belong to real processes.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { runProgram } from '#system/run-program';
import { ProcessTree } from './process-tree.ts';

const programs = async () => String(await runProgram('ps', ['-axo', 'args='])).split('\n');

describe('whatever a run started ends with it, also a process', () => {
  test.concurrent.each([
    ['in a group of its own', 'set -m; NAP & wait'],
    ['that does not listen', '(trap "" TERM; NAP; NAP) & wait'],
    ['whose parent has ended', 'set -m; bash -c "NAP & read" <&0 & wait'],
    ['whose parent came and went unseen', '(NAP &); sleep 100'],
    ['among fifty that start others', 'for i in {1..50}; do (NAP; NAP) & done; wait'],
  ])('%s', async (_, script) => {
    // The random fraction makes the command line unique, so cases that run at the same time do not
    // find each other's processes.
    const nap = `sleep ${100 + Math.random()}`;
    const child = spawn('bash', ['-c', script.replaceAll('NAP', nap)], { detached: true });
    const tree = new ProcessTree(child.pid as number);
    // Looks for the command as a whole line of the list; the tree is read only once the shell has
    // really started it.
    await expect.poll(programs, { timeout: 10_000 }).toContain(nap);
    await tree.refresh();
    // Ends the `read` in the third script, so that its shell exits and leaves the sleeper without
    // a parent. The tree has seen both by then, and the pause gives the exit time to happen.
    child.stdin.end();
    await sleep(200);
    expect(await tree.drain()).toEqual({
      observed: expect.any(Array),
      stopped: expect.arrayContaining([expect.any(Number)]),
      survivors: [],
    });
    expect(await programs()).not.toContain(nap);
  });
});

describe('who belongs to a run', () => {
  let directory: string;

  beforeEach(async () => {
    directory = await mkdtemp(join(tmpdir(), 'process-tree-'));
    const program = `#!/bin/sh\ncat '${directory}/table'\n`;
    await writeFile(join(directory, 'ps'), program, { mode: 0o755 });
    // The folder comes first in the PATH, so its `ps` is found before the real one.
    vi.stubEnv('PATH', directory + delimiter + process.env.PATH);
    vi.spyOn(process, 'kill').mockReturnValue(true);
  });

  afterEach(async () => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    await rm(directory, { recursive: true });
  });

  /** Number, parent, group, memory, load, state and the minute of the start. */
  const show = (rows: string[], { hour = '05' } = {}) => {
    // Turns the last two digits of a row into a full start time: `10` becomes `Mon Jun  1 05:10:00
    // 2020`. A row that already ends in a year of four digits stays as it is.
    const table = [`${process.pid} 1 1 9999 99.0 S 00`, ...rows].map((row) =>
      row.replace(/\b\d\d$/, (minute) => `Mon Jun  1 ${hour}:${minute}:00 2020`),
    );
    return writeFile(join(directory, 'table'), table.join('\n'));
  };
  const root = '700 1 700 2048 1.5 Ss 10';
  const child = '  800   700   800 1024 120.0 R 11';

  test.each([
    ['a grandchild', [root, child, '650 800 650 0 0 S 12'], [700, 800, 650]],
    ['a child whose parent has ended', ['800 1 800 1024 0 S 11'], [800]],
    ['no other process with the number of a child', [root, '800 1 800 99 9 S 30'], [700]],
    ['no child that has ended and that nobody collects', [root, '800 700 800 0 0 Z 11'], [700]],
  ])('%s', async (_, rows, expected) => {
    const tree = new ProcessTree(700);
    await show([root, child]);
    await tree.refresh();
    await show(rows);
    expect([...(await tree.refresh())]).toEqual(expected);
    // Signals go out in reverse order of discovery, not by number: 650 was found after 800, so the
    // first row gives 650, 800, 700.
    expect(await tree.signal('SIGTERM')).toEqual(expected.toReversed());
  });

  test('everybody as before when somebody has set the clock', async () => {
    const tree = new ProcessTree(700);
    await show([root, child]);
    await tree.refresh();
    // All start times move by four hours together, and the tree must still know both processes.
    // Otherwise `observed` would rise above 2.
    await show([root, child], { hour: '09' });
    const alive = await tree.refresh();
    expect(tree.usage(alive)).toEqual({ memoryBytes: 3072 * 1024, cpuPercent: 121.5 });
    expect(tree.observed).toBe(2);
  });

  test('nobody, when another process has the number of a run that ended at once', async () => {
    const tree = new ProcessTree(700);
    // A start in 2999 lies after the tree was made, so this 700 cannot be the process that the
    // tree was made for.
    await show([root.replace(/10$/, 'Mon Jun  1 05:10:00 2999')]);
    expect(await tree.drain()).toEqual({ observed: [], stopped: [], survivors: [] });
  });

  test('cannot be told without a table: nobody is stopped, and nobody passes for dead', async () => {
    const tree = new ProcessTree(700);
    await show([root, child]);
    await tree.refresh();
    // The fake `ps` now fails. `signal` then reaches nobody, while `refresh` falls back on those
    // last seen who still seem alive.
    await rm(join(directory, 'table'));
    expect(await tree.drain()).toMatchObject({
      error: expect.stringMatching(/^无法读取子进程树：.*table/),
      stopped: [],
      survivors: [700, 800],
    });
    // Only calls with a signal name are ruled out; a probe for life passes the number 0.
    expect(process.kill).not.toHaveBeenCalledWith(expect.any(Number), expect.any(String));
  });

  test('is kept for the living and the last thousand', async () => {
    const tree = new ProcessTree(700);
    const others = Array.from({ length: 1200 }, (_, index) => `${1000 + index} 800 9 0 0 S 12`);
    await show([root, child, ...others]);
    await tree.refresh();
    await show([root, child]);
    await tree.refresh();
    const { observed } = tree.receipt();
    expect(observed).toHaveLength(1000);
    // Of 1202 members only 700 and 800 still live. The 202 dead that were found first are dropped,
    // 1000 to 1201, so 1202 is the oldest one kept.
    expect(observed.slice(0, 3).map(({ pid }) => pid)).toEqual([700, 800, 1202]);
  });
});
