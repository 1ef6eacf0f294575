import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { providers } from '#rules/models/model-providers';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { ModelService } from '#stand-ins/model-service';
import { saveServiceKey } from './service-keys.ts';
import { clearServiceModelsCache, serviceModels } from './service-models.ts';

let home: AgentHome;
let service: ModelService;
beforeEach(async () => {
  home = await createAgentHome();
  service = await ModelService.start();
  await saveKey('first-key');
});
afterEach(async () => {
  // The cache belongs to the module and would outlive the home folder that is removed below.
  clearServiceModelsCache();
  await service.stop();
  await home.remove();
});

const saveKey = (key: string | null) => saveServiceKey(home.environment, { id: 'mine', key });
const list = (options?: { fresh: boolean }, baseUrl = service.url) =>
  serviceModels(home.environment, { id: 'mine', baseUrl }, options);

test('a service is asked for its models once a day, or when somebody wants to know', async () => {
  // The result is sorted, the duplicate is merged, and both the id with a space and the null are
  // dropped.
  service.models = { data: [{ id: 'b' }, { id: 'a' }, { id: 'b' }, { id: 'no name' }, null] };
  expect(await list()).toEqual(['a', 'b']);
  service.models = { data: [{ id: 'c' }] };
  expect(await list()).toEqual(['a', 'b']);
  clearServiceModelsCache();
  expect(await list()).toEqual(['a', 'b']); // from the disk
  expect(await list({ fresh: true })).toEqual(['c']);
  // Another key makes the remembered list void, so the next call gets the new one even without
  // fresh.
  await saveKey('other-one');
  service.models = { data: [{ id: 'd' }] };
  expect(await list()).toEqual(['d']);
  // Without a key the list is empty, even though names were known a moment ago.
  await saveKey(null);
  expect(await list({ fresh: true })).toEqual([]);
});

test('what is known of a service outlasts its failures', async () => {
  // Nothing is known yet at this point, so the failure reaches the caller; after one success it no
  // longer does.
  await expect(list()).rejects.toThrow(
    '这个地址不提供模型列表，可以直接填写模型名。\nGET /models · ',
  );
  service.models = { data: [{ id: 'a' }] };
  await list();
  service.models = { error: { message: 'Out of order' } };
  expect(await list({ fresh: true })).toEqual(['a']);
  // An empty list counts as little as an error and doesn't replace the known names.
  service.models = { data: [] };
  expect(await list({ fresh: true })).toEqual(['a']);
});

test('a known provider that lists nothing has the models of its preset', async () => {
  // The preset's address is a public one, so fetch is replaced to keep the test off the network
  // and to make the listing fail.
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 404 }));
  const { baseUrl } = providers.find(({ id }) => id === 'deepseek') ?? {};
  expect(await list({ fresh: true }, baseUrl)).toEqual(['deepseek-flash', 'deepseek-v4-pro']);
  vi.unstubAllGlobals();
});
