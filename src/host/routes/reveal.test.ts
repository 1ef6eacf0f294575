/*
 * Checks that the host opens the right folders in the system's file manager and reports when there
 * is none. A shell script under the opener's name stands in for the real program and writes down
 * the folder it was given.
 */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
// PATH is changed by both tests, so it has to be restored after each.
afterEach(() => vi.unstubAllEnvs());
afterAll(() => host.stop());

test.skipIf(process.platform === 'win32')(
  'the file manager shows the project and the folder of the user, and nothing else',
  async () => {
    const shown = join(host.home, 'shown');
    await playOpener(join(host.home, 'bin'), shown);
    const reveal = (which: string) => host.ask('POST', '/api/reveal', { which });
    // The data folder is the one that holds the settings file.
    const data = dirname(host.studio.environment.SYLVENT_SETTINGS as string);
    for (const [which, folder] of [
      ['project', host.directory],
      ['data', data],
    ] as const) {
      expect(await reveal(which)).toMatchObject({ status: 200, body: { ok: true } });
      // The reply comes once the program has started, not once it has finished, so the file may
      // appear a moment later.
      await vi.waitFor(async () => expect(await readFile(shown, 'utf8')).toBe(folder));
    }
    // A path is no valid choice. The page can name one of the known folders, but not a place of
    // its own.
    expect(await reveal('/etc')).toMatchObject({ status: 400 });
  },
);

test('a system without a file manager says so', async () => {
  // With this PATH the opener cannot be found, so starting it fails.
  vi.stubEnv('PATH', '');
  expect(await host.ask('POST', '/api/reveal', { which: 'project' })).toMatchObject({
    status: 400,
    body: { error: expect.stringContaining('无法打开文件夹') },
  });
});

/** The system's program, which notes what it is to open. */
async function playOpener(folder: string, shown: string): Promise<void> {
  await mkdir(folder);
  // macOS uses "open" and other Unix systems "xdg-open", so both names are played.
  for (const name of ['xdg-open', 'open']) {
    await writeFile(join(folder, name), `#!/bin/sh\nprintf %s "$1" > '${shown}'\n`);
    await chmod(join(folder, name), 0o755);
  }
  // The folder comes first, so the script is found before a real opener, while the rest of PATH
  // keeps the shell's tools reachable.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
}
