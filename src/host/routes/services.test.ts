/*
 * Checks adding and removing API services, their named and default keys, and the errors for wrong
 * input or a silent server. The tests share one host, so each uses service ids of its own. Stored
 * keys are read directly where the replies would show no more than a hint.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readCredentials } from '#config/credentials';
import { startHost, type TestHost } from '#host/fixture';
import { serviceKeyOf } from '#models/api-services/service-keys';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

async function post(path: string, body: unknown) {
  return (await host.ask('POST', `/api/services/${path}`, body)).body;
}

// Three changes run at once, two to the list of services and one to another setting. If one of
// them wrote back a list it had read too early, a service would be lost.
test('services that are added at the same time are all there', async () => {
  const added = await Promise.all([
    post('add', { baseUrl: ' http://10.0.0.2/v1 ', name: '实验室', id: 'lab' }),
    post('add', { baseUrl: 'http://10.0.0.3/v1', id: 'lab' }),
    host.ask('POST', '/api/settings', { scope: 'user', key: 'agent.model', value: 'lab/a' }),
  ]);
  // The third answer belongs to the settings and is left out.
  const services = added.slice(0, 2).map(({ service }) => service);
  expect(services).toMatchObject([
    { name: '实验室', baseUrl: 'http://10.0.0.2/v1', models: [] },
    { name: '10.0.0.3' },
  ]);
  // Both ask for "lab", so the later one gets a suffix. Sorting makes the order of arrival
  // irrelevant.
  expect(services.map(({ id }) => id).sort()).toEqual(['lab', 'lab-2']); // whoever came first
  const { user } = (await host.ask('GET', '/api/settings')).body;
  expect(user['connection.services']).toEqual(expect.arrayContaining(services));
});

test('a service has several keys, and pages see no more than their ends', async () => {
  const { service } = await post('add', { baseUrl: 'http://10.0.0.2/v1', id: 'keys' });
  // Named keys are declared in the settings, while their secrets are saved through the key route
  // below.
  const keys = ['mine', 'hers'].map((id) => ({ id, name: id }));
  const value = [{ ...service, keys, defaultKey: 'mine' }];
  await host.ask('POST', '/api/settings', { scope: 'user', key: 'connection.services', value });

  const change = async (body: object) => (await post('key', { id: 'keys', ...body })).key;
  // Without isDefault the key also becomes the default, so the connection below shows "…1111" for
  // the service. The next key opts out and leaves that default alone.
  expect(await change({ keyId: 'mine', key: ' sk-secret-1111 ' })).toBe('…1111');
  expect(await change({ keyId: 'hers', key: 'sk-secret-2222', isDefault: false })).toBe('…2222');
  expect((await host.ask('GET', '/api/connection')).body).toMatchObject({
    keys: { keys: '…1111' },
    namedKeys: { keys: { mine: '…1111', hers: '…2222' } },
  });

  // No key is sent, so nothing new is saved under a name. The stored key "hers" becomes the
  // default, and the reply shows its end.
  expect(await change({ defaultKey: 'hers' })).toBe('…2222');
  const defaultKey = () => serviceKeyOf(host.studio.environment, { id: 'keys' });
  expect(await defaultKey()).toBe('sk-secret-2222');
  // The secret of "mine" changes, but the reply and the default belong to "hers", since defaultKey
  // names it.
  expect(await change({ keyId: 'mine', key: 'sk-secret-3333', defaultKey: 'hers' })).toBe('…2222');
  expect(await defaultKey()).toBe('sk-secret-2222');
  // Removing the key that is also the default clears the default with it.
  await change({ keyId: 'hers', key: null, defaultKey: 'hers' });
  expect(await defaultKey()).toBe(null);
});

// One id is the beginning of the other, so a plain comparison of prefixes would also delete the
// keys of "old-2".
test('a service that is removed takes its keys with it, and nobody else’s', async () => {
  for (const id of ['old', 'old-2']) {
    await post('add', { baseUrl: 'http://10.0.0.2/v1', id });
    await post('key', { id, keyId: 'b', key: 'sk-secret-2222' });
  }
  expect(await post('remove', { id: 'old' })).toEqual({ ok: true });
  expect(await host.ask('GET', '/api/services/models?id=old')).toMatchObject({ status: 404 });
  const names = Object.keys(await readCredentials(host.studio.environment));
  // Saving one named key left two entries, the key by its name and a copy as the default of the
  // service.
  expect(names.filter((name) => name.includes('old'))).toEqual([
    'service:old-2:b',
    'service:old-2',
  ]);
});

// The service is known, so the request itself succeeds with 200, and the trouble is told in the
// body.
test('a service that does not answer has no models, and says why', async () => {
  await post('add', { baseUrl: 'http://127.0.0.1:9/v1', id: 'silent' });
  await post('key', { id: 'silent', key: 'sk-secret-1111' });
  expect(await host.ask('GET', '/api/services/models?id=silent&fresh')).toMatchObject({
    status: 200,
    body: { models: [], error: expect.stringContaining('连不上接口地址') },
  });
});

// The second case sends no key at all, which has to be refused rather than taken for a removal.
// The last one is stopped by the check of the setting.
test.each([
  ['key', { id: 'none', key: 'k' }, '没有这个服务商。'],
  ['key', { id: 'refused' }, 'API 密钥格式不对：不能为空，也不能含空白。'],
  ['key', { id: 'refused', key: 'two words' }, 'API 密钥格式不对：不能为空，也不能含空白。'],
  ['add', { baseUrl: 'file:///etc' }, '设置 connection.services 的值不合法。'],
])('%s refuses %j', async (path, body, error) => {
  // The service is added in each case. Once the id is taken, further ones get a suffix, and
  // "refused" remains there to be found.
  await post('add', { baseUrl: 'http://10.0.0.2/v1', id: 'refused' });
  expect(await post(path, body)).toEqual({ error });
});
