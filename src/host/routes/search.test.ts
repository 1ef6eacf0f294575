/*
 * Checks which search provider is chosen, how keys are shown, and which keys are refused. The
 * first test walks one host through several states, so its steps depend on their order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

/**
 * These are the search keys in their own right. A key borrowed from a model service leaves them
 * all null.
 */
const none = { bocha: null, tavily: null, deepseek: null };

async function read() {
  return (await host.ask('GET', '/api/search')).body;
}

function saveKey(provider: string, key: unknown) {
  return host.ask('POST', '/api/search/key', { provider, key });
}

test('DeepSeek searches with the key of its models, until it has one of its own', async () => {
  // Without a single key, the provider is still named: bocha.
  expect(await read()).toEqual({ provider: 'bocha', keys: none, shared: false });
  await host.ask('POST', '/api/services/add', { baseUrl: 'https://api.deepseek.com/v1' });
  await host.ask('POST', '/api/services/key', { id: 'deepseek', key: 'sk-models-1111' });
  // The key of the DeepSeek models makes its search usable. It shows as shared, not as a search
  // key.
  expect(await read()).toEqual({ provider: 'deepseek', keys: none, shared: true });

  // Spaces around the key are dropped, and the reply shows its last four characters.
  expect((await saveKey('deepseek', ' sk-search-2222 ')).body).toEqual({ key: '…2222' });
  const keys = { ...none, deepseek: '…2222' };
  expect(await read()).toEqual({ provider: 'deepseek', keys, shared: false });

  // Null removes the search key, and the key of the models takes over again.
  expect((await saveKey('deepseek', null)).body).toEqual({ key: null });
  expect(await read()).toEqual({ provider: 'deepseek', keys: none, shared: true });
});

// The blank key is empty after trimming, and a missing one counts as empty too. The last case is
// refused for its length of 1025 characters.
test.each([
  ['google', 'k', '不认识的搜索服务。'],
  ['bocha', ' ', '密钥格式不对：不能为空，也不能含空白。'],
  ['bocha', undefined, '密钥格式不对：不能为空，也不能含空白。'],
  ['bocha', 'k'.repeat(1025), '密钥格式不对：不能为空，也不能含空白。'],
])('a wrong key for %s is refused', async (provider, key, error) => {
  expect(await saveKey(provider, key)).toMatchObject({ status: 400, body: { error } });
});
