/*
 * Checks the cache of model lists through its public functions and, where the stored form matters,
 * in the file itself. The cases cover writers that overlap, the age at which a list turns stale,
 * and damaged content.
 */
import { stat } from 'node:fs/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Home } from './fixture.ts';
import {
  clearCachedServiceModels,
  markAutoDetectCompleted,
  readAutoDetectState,
  readCachedServiceModels,
  setCachedServiceAuthState,
  writeCachedServiceModels,
} from './model-catalogue-cache.ts';

const file = '.sylvent/model-catalog-cache.json';

let home: Home;
beforeEach(async () => {
  home = await Home.create();
});
afterEach(() => home.remove());

const read = (key: string) => readCachedServiceModels(home.environment, key);

test('whoever keeps models at the same time keeps them all', async () => {
  const { environment } = home;
  await Promise.all([
    writeCachedServiceModels(environment, 'chatgpt', { models: ['a'], fetchedAt: 5 }),
    writeCachedServiceModels(environment, 'api:x', { models: ['b'] }),
    markAutoDetectCompleted(environment, 7),
  ]);
  // Writes nothing, so the next call still finds model a and only changes its flag.
  await writeCachedServiceModels(environment, 'chatgpt', { models: [] });
  await setCachedServiceAuthState(environment, 'chatgpt', { authExpired: true });
  const kept = { models: ['a'], fetchedAt: 5, authExpired: true };
  // Fetched 5 ms after the epoch, so far older than the default day; api:x got the current time.
  expect(await read('chatgpt')).toEqual({ ...kept, fresh: false });
  expect(await read('api:x')).toMatchObject({ models: ['b'], fresh: true, authExpired: false });
  expect(await readAutoDetectState(environment)).toEqual({ lastAutoDetectAt: 7, due: true });

  await clearCachedServiceModels(environment, 'api:x');
  expect(await read('api:x')).toBeNull();
  // The cleared service is undefined and thus left out of the JSON.
  expect(JSON.parse(await home.read(file))).toEqual({
    version: 1,
    lastAutoDetectAt: 7,
    services: { chatgpt: kept },
  });
  expect((await stat(home.path(file))).mode & 0o777).toBe(0o600);
});

// The list is 3,600,000 ms old: stale at 60,000, fresh at 7,200,000. A time that is not above
// zero, such as -1, gives way to a day.
test.each([
  ['', true],
  ['60000', false],
  ['7200000', true],
  ['soon', true],
  ['-1', true],
])('an hour later, with %j as their time, it is %s that models are fresh', async (time, fresh) => {
  const environment = { ...home.environment, SYLVENT_MODEL_CACHE_TTL_MS: time };
  const fetchedAt = Date.now() - 3_600_000;
  await writeCachedServiceModels(environment, 'a', { models: ['m'], fetchedAt });
  await markAutoDetectCompleted(environment, fetchedAt);
  expect(await readCachedServiceModels(environment, 'a')).toMatchObject({ fresh });
  expect(await readAutoDetectState(environment)).toMatchObject({ due: !fresh });
});

test.each([
  ['half a file', '{"version": 1, "serv'],
  ['a list', []],
  ['other things', { lastAutoDetectAt: 'now', services: [{ models: 5 }] }],
])('%s in its place is as good as nothing, and is replaced', async (_, content) => {
  await home.write(file, content);
  // In the last case key 0 does find an element of the list, but its models are no array and count
  // as none.
  expect(await read('0')).toBeNull();
  expect(await readAutoDetectState(home.environment)).toEqual({ lastAutoDetectAt: 0, due: true });
  // Half a file cannot be parsed, so it is deleted and the write is tried once more.
  await writeCachedServiceModels(home.environment, 'a', { models: ['m'] });
  expect(await read('a')).toMatchObject({ models: ['m'] });
});
