/*
 * Checks the way from an address to the record of a new service: first which provider the address
 * belongs to, then the name, id, wire and search derived from it, and last how ids are kept apart.
 * No test saves anything; the records are only built and compared.
 */
import { expect, test } from 'vitest';
import { type ApiService, validServices } from './api-services.ts';
import { officialBase, providerFor, providers } from './model-providers.ts';
import { newServiceId, serviceFor } from './new-service.ts';

// Letter case, trailing slashes and the query are ignored, but the host and the path must match in
// full.
test.each([
  ['https://API.openai.com/v1//', 'openai'],
  ['https://ark.cn-beijing.volces.com/api/Coding/v3?x=1', 'ark-coding'],
  ['https://api.openai.com', undefined],
  ['https://api.openai.com.evil.test/v1', undefined],
  ['api.openai.com/v1', undefined],
])('the address %s belongs to the provider %s', (address, id) => {
  expect(providerFor(address)?.id).toBe(id);
});

// Given options come first, then the provider's values, then those of the URL. At `/v2` no
// provider matches, yet `search` is true because the host is still that of the official address.
test.each([
  [
    'of a known provider',
    'https://api.moonshot.cn/v1',
    {},
    { id: 'kimi', name: 'Kimi（月之暗面）', wire: 'chat', search: false },
  ],
  [
    'with a name and an id of its own',
    'https://models.test/v1',
    { id: ' lab ', name: ' Our laboratory ' },
    { id: 'lab', name: 'Our laboratory', wire: 'responses', search: false },
  ],
  [
    'with an id that cannot be',
    'https://models.test/v1',
    { id: 'Our laboratory' },
    { id: 'custom', name: 'models.test', wire: 'responses', search: false },
  ],
  [
    'at another path of OpenAI',
    'https://api.openai.com/v2',
    {},
    { id: 'custom', name: 'api.openai.com', wire: 'responses', search: true },
  ],
  [
    'that is no address',
    'models',
    {},
    { id: 'custom', name: 'models', wire: 'responses', search: false },
  ],
])('a new service %s', (_, baseUrl, options, expected) => {
  expect(serviceFor(baseUrl, [], options)).toEqual({ ...expected, baseUrl, models: [] });
});

test('every provider can be added twice', () => {
  const services: ApiService[] = [];
  for (const { baseUrl } of providers) {
    // Each service is pushed before the next is built, so the second call sees the first id as
    // taken.
    services.push(serviceFor(baseUrl, services));
    services.push(serviceFor(baseUrl, services));
  }
  expect(services.slice(0, 2).map(({ id }) => id)).toEqual(['ark-coding', 'ark-coding-2']);
  expect(validServices(services)).toBe(true);
});

test('an id that is taken gets the next free number, and stays short enough', () => {
  const services = ['openai', 'openai-2', 'a'.repeat(40)].map((id) => ({
    ...serviceFor(officialBase, []),
    id,
  }));
  expect(newServiceId('openai', services)).toBe('openai-3');
  expect(newServiceId('chatgpt', services)).toBe('custom');
  // The stem is cut to 37 characters before the number is added, which gives 39 here.
  expect(newServiceId('a'.repeat(40), services)).toBe(`${'a'.repeat(37)}-2`);
});
