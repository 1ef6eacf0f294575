/*
 * Serves the model menu, quotas, usage, the ChatGPT login and the installation of other coding
 * agents. The route handlers are thin: they turn query and body values into strict options and
 * pass them to the services of the studio. Login and logout share codexEnvironment, so both work
 * on the Codex named in the settings. Changing an installation takes the longest path: check the
 * driver, act, drop what was cached, then detect the agents afresh for the reply.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { withConfiguredCodex } from '#agent/codex/program';
import type { ApiTestRequest, ApiTestResult } from '#api/api-test';
import type {
  ChatgptStatus,
  ConnectionView,
  InstalledCliAgent,
  LoginView,
  PlatformCatalog,
} from '#api/connection';
import type { ModelMenu, RefreshedModels } from '#api/models';
import { failure } from '#base/failure';
import { loadSettings } from '#config/settings';
import type { Environment } from '#config/user-paths';
import { present } from '#host/present';
import { type Call, get, post } from '#host/router';
import type { Studio } from '#host/studio';
import { textsOf } from '#host/texts-of';
import { testApi } from '#models/api-services/api-test';
import { chatgptLogout } from '#models/chatgpt-login';
import { chatgptStatus } from '#models/chatgpt-status';

/** Which models there are, and how the host reaches them. */
export const connectionRoutes = [
  get('/api/models', ({ studio }): Promise<ModelMenu> => studio.models.models()),
  post('/api/models/refresh', ({ studio }): Promise<RefreshedModels> => studio.models.refreshAll()),

  get('/api/subscription-quota', ({ studio, url: { searchParams: query } }) =>
    present(studio.services.quota, '订阅额度').read({
      provider: query.get('provider') || 'chatgpt',
      fresh: query.get('refresh') === '1',
    }),
  ),

  get('/api/usage', ({ studio }) =>
    present(studio.services.usage, '用量统计').collect({
      currentDirectory: studio.space.directory,
    }),
  ),

  get('/api/platform/models', async ({ studio }): Promise<PlatformCatalog> => {
    // Without a platform service the optional call gives undefined, and the next line answers with
    // a disabled, empty catalog instead of an error.
    const catalog = await studio.services.platform?.catalog();
    return catalog ?? { enabled: false, canUse: false, models: [] };
  }),

  get('/api/connection', ({ studio, url: { searchParams: query } }): Promise<ConnectionView> => {
    // The presence of a parameter is what counts, so "rescan=0" rescans as well. A rescan takes in
    // the platform even when includePlatform is absent.
    const [rescan, includePlatform] = [query.has('rescan'), query.has('includePlatform')];
    return studio.models.connection({ rescan, includePlatform: rescan || includePlatform });
  }),

  post('/api/connection/test', async ({ studio, json }): Promise<ApiTestResult> => {
    const body = await json();
    // The flag is read from the raw body and placed after the spread, so it ends up a real
    // boolean: true stays true, while "true" or 1 becomes false.
    const input = { ...textsOf(body), autoDetect: body.autoDetect === true } as ApiTestRequest;
    const { effective: settings } = await loadSettings(studio.environment);
    return testApi(studio.environment, { settings, input });
  }),

  post('/api/connection/login', async ({ studio, json }): Promise<LoginView> => {
    // Both flags must be exactly true to count. A missing or odd value starts a plain login.
    const { device, restart } = await json();
    return studio.services.login.start({
      device: device === true,
      restart: restart === true,
      environment: await codexEnvironment(studio),
    });
  }),

  post('/api/connection/login/cancel', ({ studio }): Promise<LoginView | null> => {
    return studio.services.login.stop();
  }),

  post('/api/connection/logout', async ({ studio }): Promise<ChatgptStatus> => {
    // One environment serves both the logout and the status read after it, so the reply describes
    // the same Codex that was logged out.
    const environment = await codexEnvironment(studio);
    await chatgptLogout(environment);
    studio.services.invalidateModelCatalog({ skipRefresh: true });
    return chatgptStatus(environment);
  }),

  post('/api/cli-agents/:driver', changeInstallation),
];

/** With the Codex that the user chose. */
async function codexEnvironment({ environment }: Studio): Promise<Environment> {
  // Settings are loaded on each call, so a newly chosen Codex counts from the next request on.
  const { effective } = await loadSettings(environment);
  return withConfiguredCodex(environment, effective);
}

/** Installs the coding agent of somebody else, or removes it. */
async function changeInstallation({ studio, params, json }: Call): Promise<InstalledCliAgent> {
  const { cliAgents, cliInstaller, vontrel } = studio.services;
  const installer = present(cliInstaller, 'Agent 框架的安装');
  const { driver = '' } = params;
  // An unknown driver ends here with 404, before the body is read or anything is installed or
  // removed.
  if (!installer.find(driver)) {
    throw failure('E_INPUT', '没有找到可下载的 Agent 框架。', { status: 404 });
  }
  const { action, source } = await json();
  const { effective: settings } = await loadSettings(studio.environment);
  if (action === 'install') {
    // A source in the request goes before the setting. The setting steps in for null or undefined
    // only.
    const options = {
      source: source ?? settings['general.downloadSource'],
      mirrors: settings['general.mirrors'],
    };
    // The promise is kept rather than awaited, so that the request need not last as long as the
    // installation. The race below gives it 60 ms, enough for a quick end to show in the reply.
    // Its catch also keeps a later failure from becoming an unhandled rejection, and the timer
    // does not hold the process open.
    const installed = vontrel.withoutServiceContext(() => installer.install(driver, options));
    // It takes minutes, and the agent's status tells how it goes
    await Promise.race([installed.catch(() => {}), sleep(60, undefined, { ref: false })]);
  } else if (action === 'cancel' || action === 'remove') {
    // The branch has narrowed action to two names, so the lookup by name cannot reach another
    // method of the installer.
    await installer[action](driver);
  } else {
    throw failure('E_INPUT', '不支持的 Agent 框架安装操作。');
  }
  // The cache goes before the detection below, and the models are bumped for every accepted
  // action, also while an installation is still running.
  cliAgents?.clearCache();
  studio.models.bump();
  // With no cliAgents service the list is empty and agent is null. Otherwise the reply holds the
  // full list and, picked out of it by id, the agent that was acted on.
  const agents = (await cliAgents?.detect(settings, { fresh: true })) ?? [];
  return { agent: agents.find(({ id }) => id === driver) ?? null, cliAgents: agents };
}
