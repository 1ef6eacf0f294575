/*
 * Checks which program stands for Codex and which folder is its home. Only the first test starts a
 * program, so it needs the packaged Codex to be installed; the paths in the others need not exist.
 */
import { expect, test } from 'vitest';
import type { Environment } from '#config/user-paths';
import { runProgram } from '#system/run-program';
import { cliCommand, codexHome, packagedCodexVersion, withConfiguredCodex } from './program.ts';

test('the application brings a Codex, which is started without its launcher', async () => {
  const { command, prefix } = cliCommand({});
  // An empty prefix rules out the launcher script, whose path would stand there. A plain `codex`
  // from the `PATH` has none either, hence the look at the version.
  expect(prefix).toEqual([]);
  const version = await runProgram(command, ['--version']);
  expect(version.toString()).toContain(packagedCodexVersion);
});

test('the user can have another Codex, by a variable or by a setting', () => {
  const settings = (customPath: string) => ({
    'connection.cliAgents': { codex: { enabled: true, customPath } },
  });
  const program = (variables: Environment, path: string) =>
    cliCommand(withConfiguredCodex(variables, settings(path)));
  expect(program({}, ' /opt/codex ')).toEqual({ command: '/opt/codex', prefix: [] });
  expect(program({ SYLVENT_CODEX: '/mine' }, '/opt/codex').command).toBe('/mine');
  expect(program({}, '/a/codex.mjs')).toEqual({
    command: process.execPath,
    prefix: ['/a/codex.mjs'],
  });
  // A path of blanks is trimmed to nothing and counts as not set.
  expect(program({}, ' ')).toEqual(cliCommand({}));
});

test('the home of Codex is never the one that the user has for it', () => {
  const environment = { HOME: '/home/u', CODEX_HOME: '/home/u/.codex' };
  expect(codexHome(environment)).toBe('/home/u/.sylvent/codex');
  expect(codexHome({ ...environment, SYLVENT_CODEX_HOME: '/codex' })).toBe('/codex');
});
