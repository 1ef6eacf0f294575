/*
 * Pins how settings with one API address and one key turn into a list of services, for a user and
 * for a project. The expected services are mostly built with serviceFor, so the cases check what
 * the migration carries over and not the defaults of a new service. A null result means that there
 * is nothing to change or no room for it.
 */
import { describe, expect, test } from 'vitest';
import { maxServices, validServices } from './api-services.ts';
import { migrateProject, migrateUser } from './legacy-connection.ts';
import { officialBase } from './model-providers.ts';
import { serviceFor } from './new-service.ts';

/**
 * The id is set by hand so that it stays apart from the one that serviceFor gives the migrated
 * service.
 */
const lab = { ...serviceFor('https://lab.test/v1', []), id: 'lab' };
const openai = serviceFor(officialBase, []);

describe('settings of a single service become those of today', () => {
  test('with its key, its models and what was chosen', () => {
    // The old address becomes a second service after `lab`, with the old wire and `gpt-5` as its
    // model. As the mode is `api`, the agent's choice becomes `custom/gpt-5` in place of the
    // ChatGPT model. The experiment has no usable API model and disappears, while its neighbours
    // stay.
    const raw = {
      connection: { mode: 'api', baseUrl: 'https://models.test/v1', wire: 'chat', services: [lab] },
      agent: { apiModel: 'gpt-5', model: 'chatgpt/gpt-4', effort: 'high' },
      experiment: { apiModel: 'not a model', model: 'chatgpt/gpt-4' },
      general: { language: 'zh' },
    };
    // The `openai` key moves to the name of the new service; credentials of other kinds are left
    // alone.
    expect(migrateUser(raw, { openai: 'secret', 'search.tavily': 'other' })).toEqual({
      raw: {
        connection: {
          services: [
            lab,
            { ...serviceFor('https://models.test/v1', [lab]), wire: 'chat', models: ['gpt-5'] },
          ],
        },
        agent: { model: 'custom/gpt-5', effort: 'high' },
        general: { language: 'zh' },
      },
      credentials: { 'service:custom': 'secret', 'search.tavily': 'other' },
    });
  });

  // Each row gives the old settings and credentials, then the new ones. A key or an old connection
  // detail is enough to create a service, but a mode or a chosen model alone is not. With the
  // subscription in use, the API model goes to the service and the agent keeps `gpt-4`.
  test.each([
    [
      'a key alone',
      {},
      { openai: 'secret' },
      { connection: { services: [openai] } },
      { 'service:openai': 'secret' },
    ],
    [
      'the subscription in use, and what it was told',
      { connection: { mode: 'chatgpt' }, agent: { apiModel: 'gpt-5', model: 'gpt-4' } },
      {},
      { connection: { services: [{ ...openai, models: ['gpt-5'] }] }, agent: { model: 'gpt-4' } },
      {},
    ],
    [
      'an address that is none',
      { connection: { baseUrl: 'models.test', wire: 'chat' } },
      {},
      { connection: { services: [openai] } },
      {},
    ],
    [
      'nothing but a choice',
      { connection: { mode: 'api' }, agent: { model: 'gpt-5' } },
      {},
      {},
      {},
    ],
    ['an empty key', { agent: 'text' }, { openai: '' }, {}, {}],
  ])('with %s', (_, raw, credentials, newRaw, newCredentials) => {
    const migrated = migrateUser(raw, credentials);
    expect(migrated).toEqual({ raw: newRaw, credentials: newCredentials });
    // Some rows end without a connection; Object turns undefined into an empty object, so the list
    // defaults to an empty one, which is valid.
    const { services = [] } = Object(migrated?.raw.connection);
    expect(validServices(services)).toBe(true);
  });

  test('once there is room for the service', () => {
    // The list is full at maxServices, and one more would make validServices refuse all of it. The
    // migration then returns null, leaving settings and key as they were.
    const services = Array.from({ length: maxServices }, (_, id) => ({ ...lab, id: `lab-${id}` }));
    expect(migrateUser({ connection: { services } }, { openai: 'secret' })).toBeNull();
  });

  test('only once', () => {
    // The first result is fed back in; null shows that its output no longer looks like old
    // settings.
    const { raw, credentials } = migrateUser({}, { openai: 'secret' }) ?? {};
    expect(migrateUser(raw ?? {}, credentials ?? {})).toBeNull();
  });
});

// A project's API model is joined to a service from the list, giving `lab/gpt-5`. With no service
// it is dropped, and a choice already in today's form stays. The last row has nothing old in it,
// hence null.
test.each([
  [{ agent: { apiModel: 'gpt-5', model: 'old' } }, [lab], { agent: { model: 'lab/gpt-5' } }],
  [
    { agent: { apiModel: 'gpt-5' }, experiment: { model: 'chatgpt/gpt-5', effort: 'low' } },
    [],
    { experiment: { model: 'chatgpt/gpt-5', effort: 'low' } },
  ],
  [{ agent: { model: 'gpt-5' } }, [lab], null],
])('a project that chose %j', (raw, services, migrated) => {
  expect(migrateProject(raw, services)).toEqual(migrated);
});
