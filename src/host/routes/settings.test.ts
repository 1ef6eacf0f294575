/*
 * Checks the settings routes against one host that serves all tests, so a setting that one test
 * saves is still in force in the next. The tests write through POST, read back through GET, and
 * watch the listener that the host was given at its start. The last one puts in a service whose
 * refresh never ends, to show that a POST is answered all the same.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
const onSettingChange = vi.fn<(effective: unknown) => void>();
beforeAll(async () => {
  host = await startHost({ onSettingChange });
});
afterAll(() => host.stop());

test('a changed setting counts at once, and whoever follows the settings hears of it', async () => {
  const change = { scope: 'project', key: 'agent.language', value: 'en' };
  const changed = await host.ask('POST', '/api/settings', change);
  expect(changed).toMatchObject({
    status: 200,
    body: { project: { 'agent.language': 'en' }, effective: { 'agent.language': 'en' } },
  });
  // `lastCall` is the list of arguments: the listener gets the effective settings alone, and they
  // equal those in the answer.
  expect(onSettingChange.mock.lastCall).toEqual([changed.body.effective]);

  // GET adds `app` to what POST answers, so it is set apart before the two are compared.
  const { app, ...shown } = (await host.ask('GET', '/api/settings')).body;
  expect(shown).toEqual(changed.body);
  expect(app).toEqual({
    version: expect.stringMatching(/^\d+\.\d+\.\d+/),
    platform: process.platform,
  });
});

test.each([
  ['an unknown key', { scope: 'user', key: '__proto__', value: 1 }, '没有这项设置：__proto__'],
  ['no key', {}, '没有这项设置：undefined'],
  [
    'a value of another kind',
    { scope: 'user', key: 'general.sendKey', value: ['enter'] },
    '设置 general.sendKey 的值不合法。',
  ],
])('%s changes nothing', async (_, change, error) => {
  // The whole view is compared from before to after, so a refusal that had still saved something
  // would show.
  const before = await host.ask('GET', '/api/settings');
  const refused = await host.ask('POST', '/api/settings', change);
  expect(refused).toMatchObject({ status: 400, body: { error } });
  expect((await host.ask('GET', '/api/settings')).body).toEqual(before.body);
});

test('a website that does not answer holds up no change', async () => {
  // This `refresh` never settles, so the answer can come only through the time limit in the route.
  host.studio.services.remoteExecutor = {
    refresh: () => new Promise(() => {}),
    view: () => ({ activeTaskCount: 0 }),
    stop: async () => {},
  };
  const change = { scope: 'user', key: 'connection.remoteControl', value: true };
  const changed = await host.ask('POST', '/api/settings', change);
  expect(changed).toMatchObject({ status: 200, body: { remoteControl: { activeTaskCount: 0 } } });
});
