/*
 * Writes small files to a temporary folder and asks `isLegacyExecStub` about them by path, then
 * about names that stand for the real Codex.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isLegacyExecStub } from './exec-stub.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'exec-stub-'));
  // `launcher` is no script itself and passes through the `launcher.mjs` beside it. `program`
  // begins like a script but holds a NUL, and the first line of `large` takes it past the limit of
  // 128 KiB.
  const files = {
    'prompt.mjs': 'console.log("{}")',
    PROMPT: '#!/bin/sh\necho {}',
    'server.mjs': 'if (method === "thread/start") open()',
    launcher: 'no script',
    'launcher.mjs': 'console.log("{}")',
    program: '#!\0',
    large: `#!/bin/sh\n${'#'.repeat(128 * 1024)}`,
    pnpm: '#!/bin/sh\nexec node "$basedir/../@openai/codex/bin/codex.js" "$@"',
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
});
afterAll(() => rm(folder, { recursive: true }));

const installed = fileURLToPath(new URL('../../../node_modules/.bin/codex', import.meta.url));

test.each([
  ['a script', 'prompt.mjs', true],
  ['a script without an ending', ' PROMPT ', true],
  ['the launcher of a script', 'launcher', true],
  ['a script that knows threads', 'server.mjs', false],
  ['a program', 'program', false],
  ['a large file', 'large', false],
  ['a folder', '.', false],
  ['what is not there', 'none.mjs', false],
  ['a launcher of the real Codex', 'pnpm', false],
])('%s takes a single prompt: %s, %s', async (_, name, expected) => {
  // Replaces just the name, so the spaces of ` PROMPT ` end up around the full path and must be
  // trimmed.
  expect(await isLegacyExecStub(name.replace(/\S+/, (file) => join(folder, file)))).toBe(expected);
});

test('the real Codex, however it is named, is an app server', async () => {
  const names = [undefined, ' ', 'codex', installed];
  expect(await Promise.all(names.map(isLegacyExecStub))).toEqual(names.map(() => false));
});
