/*
 * Checks where the figure for available memory comes from: the user's variable first, then
 * `vm_stat` on macOS, and the plain free memory when neither gives one. The macOS path runs on any
 * system with a shell, through a stubbed platform and a fake program placed first in `PATH`.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { freemem, tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { availableMemory } from './available-memory.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

test.each([
  ['0', 0],
  ['1.5', 1.5 * 1024 ** 2],
])('what the user says of it holds: %s', async (told, bytes) => {
  expect(await availableMemory({ SYLVENT_MEMORY_AVAILABLE_MB: told })).toBe(bytes);
});

test.each(['', 'much', '-1'])('nonsense such as "%s" is not taken for a figure', async (told) => {
  const bytes = await availableMemory({ SYLVENT_MEMORY_AVAILABLE_MB: told });
  // Free memory moves between the two readings, so the ratio only has to lie within 0.5 of 1.
  expect(bytes / freemem()).toBeCloseTo(1, 0);
});

test('on macOS it includes what can be freed at once', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'available-memory-'));
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }));
  vi.stubEnv('PATH', directory + delimiter + process.env.PATH);
  const print = (text: string) =>
    writeFile(join(directory, 'vm_stat'), `#!/bin/sh\ncat <<END\n${text}\nEND\n`, { mode: 0o755 });
  // Output without page counts makes the reading fail, which leads to the plain figure. The next
  // call must then run the program again.
  await print('it changed');
  expect((await availableMemory({})) / freemem()).toBeCloseTo(1, 0);
  await print(`Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:                                 1000.
Pages active:                             500000.
Pages inactive:                              200.
Pages speculative:                            30.
Pages throttled:                               0.
Pages wired down:                         200000.
Pages purgeable:                               4.`);
  // 1000 free + 200 inactive + 30 speculative + 4 purgeable; active and wired pages do not count.
  expect(await availableMemory({})).toBe(1234 * 16384);
  await rm(directory, { recursive: true });
});
