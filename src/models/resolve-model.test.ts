/*
 * Walks down the order in which `resolveModel` looks for a model. Each row describes a computer,
 * which `resolve` turns into sources and a choice, and names the reference expected from it. Going
 * down the table, what won before is left out or blocked, so that the next candidate comes up.
 * Each test starts with a fresh home that holds two cached ChatGPT models and one service key.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { PlatformCatalog } from '#api/connection';
import { saveCredential } from '#config/credentials';
import { writeCachedServiceModels } from '#config/model-catalogue-cache';
import { defaultSettings, type Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { type ModelChoice, resolveModel } from './resolve-model.ts';
import type { CliAgents, PlatformModels } from './sources.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
  // Plain names carry no default mark, so the first one counts and a signed-in computer gets
  // `chatgpt/a`.
  await writeCachedServiceModels(home.environment, 'chatgpt', { models: ['a', 'b'] });
  await saveCredential(home.environment, 'service:mine', 'key-of-mine');
});
afterEach(() => home.remove());

const service = {
  name: 'Mine',
  baseUrl: 'http://127.0.0.1/v1',
  wire: 'chat',
  search: false,
} as const;
/**
 * `no-key` stands first and has a model but no credential, so `mine/second` wins only if keys are
 * looked at.
 */
const own: Partial<Settings> = {
  'connection.services': [
    { ...service, id: 'no-key', models: ['first'] },
    { ...service, id: 'mine', models: ['second', 'third'] },
  ],
};
const agents: Partial<Settings> = { 'connection.cliAgents': { claude: { enabled: true } } };

const flash = { id: 'deepseek-flash', efforts: ['low', 'high'] };
const platform: PlatformCatalog = { enabled: true, canUse: true, models: [flash] };
/**
 * The standard mode is still listed here but not available: it is passed over at first, yet
 * remains the last resort.
 */
const busy: PlatformCatalog = { ...platform, models: [{ ...flash, available: false }] };
/**
 * Has no standard mode. `x` is not available, and `z` is marked as default, so it wins over `y`
 * although `y` comes first.
 */
const unusual: PlatformCatalog = {
  ...platform,
  models: [{ id: 'x', available: false }, { id: 'y' }, { id: 'z', isDefault: true }],
};

interface Computer extends Omit<ModelChoice, 'settings' | 'status'> {
  readonly environment?: Environment;
  readonly settings?: Partial<Settings>;
  readonly signedIn?: boolean;
  readonly platform?: PlatformCatalog;
}

/**
 * A status is passed each time, signed out unless a row says otherwise, so the real sign-in is not
 * queried.
 */
async function resolve({ environment, settings, signedIn = false, platform, ...choice }: Computer) {
  // `readyDefault` has an answer in each row; whether it is asked depends on the enabled agents in
  // the settings. The catalogue is the one platform method that this path calls, hence the cast.
  const { ref } = await resolveModel(
    {
      environment: { ...home.environment, ...environment },
      platform: platform && ({ catalog: async () => platform } as PlatformModels),
      cliAgents: { readyDefault: async () => 'cli.claude/default' } as unknown as CliAgents,
    },
    {
      settings: { ...defaultSettings(), ...settings },
      status: { loggedIn: signedIn, method: null },
      ...choice,
    },
  );
  return ref;
}

describe('a turn takes', () => {
  const chosen = { 'agent.model': 'of-agent', 'experiment.model': 'of-experiment' };

  // A name without a service, such as `prescribed`, is read as a ChatGPT model. In the last row
  // the platform cannot be used, nobody is signed in and no service is set up, which leaves null.
  test.each<[string, Computer, string | null]>([
    [
      'the model that it is given',
      { ref: 'mine/x', environment: { SYLVENT_MODEL: 'prescribed' }, settings: own },
      'mine/x',
    ],
    [
      'else what the environment prescribes',
      { environment: { SYLVENT_MODEL: 'prescribed' }, settings: chosen },
      'chatgpt/prescribed',
    ],
    [
      'else the setting of an experiment for an experiment',
      { group: 'experiment', settings: chosen },
      'chatgpt/of-experiment',
    ],
    [
      'else that of the agent',
      { group: 'experiment', settings: { 'agent.model': 'of-agent' } },
      'chatgpt/of-agent',
    ],
    [
      'else the standard mode of the platform',
      { platform, signedIn: true },
      'sylvent.platform/mode/standard',
    ],
    [
      'else the first model of the subscription',
      { platform: busy, signedIn: true, settings: { ...own, ...agents } },
      'chatgpt/a',
    ],
    [
      'else an agent that is ready',
      { platform: busy, settings: { ...own, ...agents } },
      'cli.claude/default',
    ],
    ['else the first service that has a key', { platform: busy, settings: own }, 'mine/second'],
    [
      'else the standard mode, whose failure says what is wrong',
      { platform: busy },
      'sylvent.platform/mode/standard',
    ],
    ['else the default model of the platform', { platform: unusual }, 'sylvent.platform/z'],
    [
      'else what ChatGPT chooses, once it is signed in',
      { platform: { ...platform, canUse: false } },
      null,
    ],
  ])('%s', async (_, computer, ref) => {
    expect(await resolve(computer)).toBe(ref);
  });
});
