/*
 * Runs a `ModelCatalog` on a fresh agent home and a local model server, with fixed answers in
 * place of the platform and the CLI agents. Tests store services and keys first, then build the
 * catalogue and compare its menu, its settings page or the settings it has written. What the
 * catalogue tells its host lands in `notices`. The ChatGPT tests keep one catalogue across several
 * calls, because they are about what it remembers in between.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ModelGroup } from '#api/models';
import { loadSettings, saveSetting } from '#config/settings';
import type { ApiService } from '#rules/models/api-services';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { chatgptModels, signInToChatgpt } from '#stand-ins/chatgpt-account';
import { ModelService } from '#stand-ins/model-service';
import { saveServiceKey } from './api-services/service-keys.ts';
import type { CatalogNotice, CatalogServices } from './catalog-services.ts';
import { forgetChatgptModels } from './chatgpt-models.ts';
import { ModelCatalog } from './model-catalog.ts';
import type { CliAgents, PlatformModels } from './sources.ts';

/**
 * Replaced before each test, so settings, server answers and notices do not carry over.
 */
let home: AgentHome;
let service: ModelService;
let notices: CatalogNotice[];
beforeEach(async () => {
  home = await createAgentHome();
  service = await ModelService.start();
  notices = [];
});
afterEach(async () => {
  await service.stop();
  await home.remove();
});

/** Of a host that has these services, and no others. */
function createCatalog(services: Partial<CatalogServices> = {}): ModelCatalog {
  // `services` is spread last, so a test can replace a default such as `environment` or add what
  // is absent here, such as `platform`.
  return new ModelCatalog({
    environment: home.environment,
    vontrel: { withoutServiceContext: (operation) => operation() },
    login: { view: () => null },
    quota: null,
    invalidateModelCatalog: (notice) => notices.push(notice),
    subscribeModelCatalog: () => () => {},
    registerModelRefresher: () => () => {},
    ...services,
  });
}

async function addService(details: Partial<ApiService> = {}): Promise<void> {
  // Reads the stored list and writes it back with one more at its end, so a call has to be awaited
  // before the next. Services keep the order of the calls, and the menu shows them in it.
  const { effective } = await loadSettings(home.environment);
  const added = { id: 'own', name: 'Own', wire: 'chat', search: false, models: [], ...details };
  const value = [...effective['connection.services'], { baseUrl: service.url, ...added }];
  await saveSetting(home.environment, null, { scope: 'user', key: 'connection.services', value });
}

/**
 * `names(2)` is `model-000` and `model-001`. A longer list begins with the shorter one, so
 * `names(2)` is also the start of `names(300)`.
 */
const names = (count: number) =>
  Array.from({ length: count }, (_, index) => `model-${String(index).padStart(3, '0')}`);
const list = (models: readonly string[]) => ({ data: models.map((id) => ({ id })) });

/**
 * `other` has no name and is not available: the menu still lists it, with its id as the name.
 */
const platform = {
  catalog: async () => ({
    enabled: true,
    canUse: true,
    credits: 12,
    models: [
      { id: 'deepseek-flash', name: 'Flash', efforts: ['low', 'high'], images: true },
      { id: 'other', available: false },
    ],
  }),
} as unknown as PlatformModels;

const cliGroup = (id: string, ready: boolean): ModelGroup => ({ id, name: id, ready, models: [] });
/**
 * Both groups are ready, so they add two to `refreshedSources` while ChatGPT is signed out.
 */
const cliAgents = {
  clearCache() {},
  detect: async () => [{ id: 'kimi' }],
  modelGroups: async () => [cliGroup('cli.codex', true), cliGroup('cli.kimi', true)],
} as unknown as CliAgents;

describe('the model menu', () => {
  test('has a group for everything that answers', async () => {
    await addService({ models: ['a'] });
    // No key is saved for this one; it still has to appear, with `ready: false`.
    await addService({ id: 'other', name: 'Other' });
    await saveServiceKey(home.environment, { id: 'own', key: 'secret' });
    // A model set in the environment is reported as `env` and leaves `default` as it is.
    const environment = { ...home.environment, SYLVENT_MODEL: 'own/a' };
    // A mode comes with a single effort, where the model behind it offers both.
    const mode = (name: string, effort: string) => ({
      ref: `sylvent.platform/mode/${name}`,
      mode: name,
      name,
      images: true,
      targetModelId: 'deepseek-flash',
      targetModelName: 'Flash',
      efforts: [effort],
      defaultEffort: effort,
    });
    expect(await createCatalog({ environment, platform, cliAgents }).models()).toEqual({
      default: 'sylvent.platform/mode/standard',
      env: 'own/a',
      platform: { credits: 12 },
      groups: [
        {
          id: 'sylvent.platform',
          name: '平台模型',
          ready: true,
          models: [
            mode('fast', 'low'),
            mode('standard', 'high'),
            {
              ref: 'sylvent.platform/deepseek-flash',
              id: 'deepseek-flash',
              slug: 'deepseek-flash',
              name: 'Flash',
              efforts: ['low', 'high'],
              images: true,
            },
            {
              ref: 'sylvent.platform/other',
              id: 'other',
              slug: 'other',
              name: 'other',
              available: false,
            },
          ],
        },
        { id: 'chatgpt', name: 'ChatGPT 订阅', ready: false, authMethod: null, models: [] },
        cliGroup('cli.codex', true),
        cliGroup('cli.kimi', true),
        {
          id: 'own',
          name: 'Own',
          ready: true,
          models: [{ ref: 'own/a', slug: 'a', name: 'a', description: '' }],
        },
        { id: 'other', name: 'Other', ready: false, models: [] },
      ],
    });
  });

  test('is there while the platform cannot be reached', async () => {
    await addService({ models: ['a'] });
    await saveServiceKey(home.environment, { id: 'own', key: 'secret' });
    const ask = vi.fn().mockRejectedValue(new Error('No network'));
    // The failure has to end as a catalogue that is not enabled: the platform's group is gone, and
    // the default falls to the user's own service, which has a key.
    const catalog = createCatalog({ platform: { catalog: ask } as unknown as PlatformModels });
    const menu = await catalog.models();
    expect(menu.default).toBe('own/a');
    expect(menu.groups.map(({ id }) => id)).toEqual(['chatgpt', 'own']);
    expect(ask).toHaveBeenCalledOnce(); // each try can take as long as the user waits for the menu
  });
});

test('the settings page does not wait for the platform', async () => {
  const known = { enabled: false, canUse: false, models: [] };
  // `catalog` never settles, so this test would hang if `connection` waited for it. The answer
  // must be the very object that `peekCatalog` gives.
  const slow = { catalog: () => new Promise(() => {}), peekCatalog: async () => known };
  const catalog = createCatalog({ platform: slow as unknown as PlatformModels });
  expect((await catalog.connection()).platform).toBe(known);
});

describe('asking every service for its models', () => {
  const refresh = () => createCatalog({ platform, cliAgents }).refreshAll();
  // The settings may leave out `disabledModels`; an empty list takes its place, so that rows
  // compare in one form.
  const stored = async () => {
    const { effective } = await loadSettings(home.environment);
    return effective['connection.services'].map(({ id, models, disabledModels = [] }) => [
      id,
      models,
      disabledModels,
    ]);
  };
  // Runs after the outer `beforeEach`, which makes the home that this key is written to.
  beforeEach(() => saveServiceKey(home.environment, { id: 'own', key: 'secret' }));

  test('tells how many answered, and what is new', async () => {
    await addService();
    service.models = list(names(5));
    const { models, connection, ...figures } = await refresh();
    // Four sources are the platform, two CLI agents and `own`; ChatGPT is signed out and does not
    // count. Of the five new models two are enabled and three disabled, and both kinds count as
    // added.
    expect(figures).toEqual({
      refreshedSources: 4,
      addedApiModels: 5,
      warnings: [],
      lastAutoDetectAt: expect.any(Number),
    });
    // The user's services come last in the menu, which leaves out their disabled models.
    expect(models.groups.at(-1)?.models.map(({ name }) => name)).toEqual(names(2));
    expect(connection).toMatchObject({
      keys: { own: '…cret' },
      chatgpt: { loggedIn: false },
      cliAgents: [{ id: 'kimi' }],
      platform: { canUse: true },
      lastAutoDetectAt: figures.lastAutoDetectAt,
    });
    expect(notices).toEqual([{ skipRefresh: true }]);
  });

  // The numbers are how many models the service lists, and how many are enabled afterwards.
  test.each<[string, Partial<ApiService>, number, number]>([
    ['a new service starts with two', {}, 5, 2],
    ['more than the settings take', {}, 300, 2],
    ['what the user chose stays', { models: ['model-003'], disabledModels: ['old'] }, 300, 1],
    ['nothing is new', { models: names(3) }, 3, 3],
  ])('%s', async (_, before, count, enabled) => {
    await addService(before);
    service.models = list(names(count));
    await refresh();
    const all = before.models ?? names(2);
    const others = names(count).filter((name) => !all.includes(name));
    // With 300 listed for a new service, 298 remain after the first two, and 200 of them are kept.
    // Where `old` is already disabled it stays in front, and 199 of the 299 others follow it.
    const disabled = [...(before.disabledModels ?? []), ...others].slice(0, 200);
    expect(all).toHaveLength(enabled);
    expect(await stored()).toEqual([['own', all, disabled]]);
  });

  test('keeps a service that is added meanwhile', async () => {
    await addService();
    let adding: Promise<void> | undefined;
    // The getter runs while the server answers the refresh, so `late` is added after the refresh
    // has loaded its settings. `??=` keeps a second read from adding it again.
    Object.defineProperty(service, 'models', {
      get() {
        adding ??= addService({ id: 'late' });
        return list(['a']);
      },
    });
    await refresh();
    // The refresh may end before the addition does, so both have to be over before the settings
    // are compared.
    await adding;
    expect(await stored()).toEqual([
      ['own', ['a'], []],
      ['late', [], []],
    ]);
  });
});

describe('the models of a ChatGPT subscription', () => {
  // `expect.poll` gives up after one second by default, which is too short for a second try or for
  // starting a program.
  const patiently = { timeout: 20_000 };
  const slugsOf = async (catalog: ModelCatalog) => {
    const { groups } = await catalog.models();
    return groups.find(({ id }) => id === 'chatgpt')?.models.map(({ slug }) => slug);
  };

  test('are asked for once more when ChatGPT could not be reached', async () => {
    await signInToChatgpt(home, service);
    const catalog = createCatalog();
    // Made without an answer from ChatGPT. What it holds does not matter here, just that it stays
    // the same until there is news.
    const uncertain = await slugsOf(catalog);
    service.models = chatgptModels('ours');
    expect(await slugsOf(catalog)).toEqual(uncertain);
    // The notice tells that the second try has brought its models; reading the list before it
    // would be a race.
    await expect.poll(() => notices, patiently).toEqual([{ skipRefresh: true }]);
    expect(await slugsOf(catalog)).toEqual(['ours']);
  });

  test('are those of the account that signed in last', async () => {
    // The script finds its files by its own path: `.account` names who is signed in, `.asked`
    // shows that the question has arrived, and `.answer` allows the reply.
    const program = home.path('codex.mjs');
    await writeFile(program, slowCodex);
    const environment = { ...home.environment, SYLVENT_CODEX: program };
    const catalog = createCatalog({ environment });
    await writeFile(`${program}.account`, 'former');
    // Not awaited yet, since the script holds back its reply until `.answer` exists.
    const asked = catalog.invalidate({ freshLogin: true });
    // There is no such file until the script is asked; the empty text lets the poll go on.
    const readQuestion = () => readFile(`${program}.asked`, 'utf8').catch(() => '');
    await expect.poll(readQuestion, patiently).toBe('former');

    // The running script read `former` at its start and will still answer with it. Forgetting
    // begins before `.answer` releases that reply, so the reply comes too late for the account it
    // belongs to.
    await writeFile(`${program}.account`, 'present');
    const signedIn = forgetChatgptModels(environment);
    await writeFile(`${program}.answer`, '');
    await signedIn;
    await catalog.invalidate({ freshLogin: true });
    // The first question has to be over too, so that its late answer could have displaced
    // `present` by the time the menu is read.
    await asked;
    expect(await slugsOf(catalog)).toEqual(['present']);
  });
});

/** Knows one model, named after its account, and tells it once it is allowed to. */
const slowCodex = `
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
const file = (kind) => process.argv[1] + '.' + kind;
if (process.argv.includes('login')) {
  console.log('Logged in using ChatGPT');
  process.exit();
}
const model = readFileSync(file('account'), 'utf8');
for await (const line of createInterface({ input: process.stdin })) {
  const { id, method } = JSON.parse(line);
  if (method === 'model/list') {
    writeFileSync(file('asked'), model);
    while (!existsSync(file('answer'))) await new Promise((go) => setTimeout(go, 20));
  }
  if (id !== undefined) console.log(JSON.stringify({ id, result: { data: [{ model }] } }));
}
`;
