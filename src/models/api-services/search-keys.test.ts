/*
 * Checks where the key for searching with DeepSeek comes from: its own entry if there is one, else
 * the key of a model service at that host. The credentials are real files in a temporary home, and
 * the second reading follows a change to them.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { saveCredential } from '#config/credentials';
import { Home } from '#config/fixture';
import { serviceFor } from '#rules/models/new-service';
import { searchKeys } from './search-keys.ts';
import { saveServiceKey } from './service-keys.ts';

let home: Home;
beforeEach(async () => {
  home = await Home.create();
});
afterEach(() => home.remove());

test('the key of a DeepSeek model searches as well, until there is one for searching', async () => {
  const { environment } = home;
  // The DeepSeek service comes second and both have keys, so taking the first service regardless
  // of its address would give key-of-service-0 and fail.
  const services = ['https://example.com/v1', 'https://api.deepseek.com/beta'].map((url, index) =>
    serviceFor(url, [], { id: `service-${index}` }),
  );
  for (const { id } of services) await saveServiceKey(environment, { id, key: `key-of-${id}` });
  await saveCredential(environment, 'search.tavily', 'key-of-tavily');
  const read = () => searchKeys(environment, { 'connection.services': services });
  // A provider without a key is listed as null, not left out.
  const keys = { bocha: null, tavily: 'key-of-tavily' };
  expect(await read()).toEqual({ ...keys, deepseek: 'key-of-service-1' });
  await saveCredential(environment, 'search.deepseek', 'key-of-its-own');
  expect(await read()).toEqual({ ...keys, deepseek: 'key-of-its-own' });
});
