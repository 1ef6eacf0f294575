/*
 * Tests signing in to ChatGPT and installing agents over HTTP, without the real programs. The
 * first test puts a shell script in place of Codex through the settings; the second swaps the
 * installer and the agent list of the running host. Both alter their host for good, so each starts
 * its own and it is stopped after each test.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';
import type { CliInstaller } from '#host/services';

let host: TestHost;
afterEach(() => host.stop());

test('a page signs in to ChatGPT with the Codex of the settings, and out again', async () => {
  host = await startHost();
  const codex = join(host.home, 'my-codex');
  // The file `my-codex.in` stands for being signed in: `login` creates it, `logout` removes it,
  // and any other command reports whether it exists. The short sleep leaves time for a reply while
  // the login still waits.
  const script = `#!/bin/sh
    case "$*" in
      login) echo https://auth.openai.com/login; sleep 0.3; touch '${codex}.in' ;;
      logout) rm '${codex}.in' ;;
      *) test -e '${codex}.in' && echo Logged in using ChatGPT || echo Not logged in ;;
    esac`;
  // The host has to run this file, hence the executable mode.
  await writeFile(codex, script, { mode: 0o755 });
  const value = { codex: { enabled: true, customPath: codex } };
  await host.ask('POST', '/api/settings', { scope: 'user', key: 'connection.cliAgents', value });
  const read = async () => (await host.ask('GET', '/api/connection')).body;
  expect(await read()).toMatchObject({ login: null, chatgpt: { loggedIn: false } });

  // The text 'yes' does not choose the device method; the login still goes through the browser.
  const started = await host.ask('POST', '/api/connection/login', { device: 'yes' });
  expect(started.body).toMatchObject({ status: 'waiting', method: 'browser' });
  // The login ends after its request was answered, so the state is polled for up to 20 seconds.
  await vi.waitFor(async () => {
    expect(await read()).toMatchObject({ login: { status: 'done' }, chatgpt: { loggedIn: true } });
  }, 20_000);

  const { version } = host.studio.models;
  const out = await host.ask('POST', '/api/connection/logout');
  expect(out.body).toEqual({ loggedIn: false, method: null });
  // Signing out has to raise the version of the models.
  expect(host.studio.models.version).toBeGreaterThan(version);
});

test('the agents of others are installed in the background', async () => {
  host = await startHost();
  const change = (driver: string, body: object) =>
    host.ask('POST', `/api/cli-agents/${driver}`, body);
  // The host has no installer yet at this point, which gives 501.
  expect(await change('kimi', { action: 'install' })).toMatchObject({ status: 501 });

  const cliInstaller = {
    // The installation never ends. That the request below is answered at all shows that it does
    // not wait for it.
    find: (driver: string) => (driver === 'kimi' ? 'Kimi Code' : null),
    install: vi.fn<CliInstaller['install']>(() => new Promise(() => {})),
    cancel: async () => {},
    remove: () => Promise.reject(new Error('正在使用')),
  };
  const agent = { id: 'kimi', installation: 'running' };
  const cliAgents = { detect: async () => [{ id: 'codex' }, agent], clearCache() {} };
  Object.assign(host.studio.services, { cliInstaller, cliAgents });

  const answer = { agent, cliAgents: [{ id: 'codex' }, agent] };
  expect((await change('kimi', { action: 'install' })).body).toEqual(answer);
  // No source was chosen in the settings, so these are the defaults.
  expect(cliInstaller.install.mock.calls).toEqual([['kimi', { source: 'china', mirrors: {} }]]);
  expect((await change('kimi', { action: 'cancel' })).body).toEqual(answer);
  // The reason for a failed removal reaches the page as it is.
  expect((await change('kimi', { action: 'remove' })).body).toEqual({ error: '正在使用' });
  // Every plain object inherits `constructor`, so looking the action up by name alone would find
  // something.
  expect((await change('kimi', { action: 'constructor' })).body).toEqual({
    error: '不支持的 Agent 框架安装操作。',
  });
  // The slash is encoded and stays within one segment of the path; the answer is 404.
  expect(await change('..%2Fkimi', { action: 'install' })).toMatchObject({ status: 404 });
});
