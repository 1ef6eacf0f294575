/*
 * Asks the platform, ChatGPT, the CLI agents and the user's services anew, and stores models that
 * were not known before. The caches are emptied first, then the sources are asked side by side,
 * and the new models are written to the settings before the host is told. `withModels` decides
 * what is new without changing its input, and the same function serves to see whether a write is
 * needed and to do it.
 */
import { withConfiguredCodex } from '#agent/codex/program';
import type { RefreshedModels } from '#api/models';
import { settleAll } from '#base/settle-all';
import { markAutoDetectCompleted } from '#config/model-catalogue-cache';
import { changeSetting, loadSettings } from '#config/settings';
import type { Environment } from '#config/user-paths';
import { clearServiceModelsCache, serviceModels } from '#models/api-services/service-models';
import { type CatalogServices, readPlatformCatalog } from '#models/catalog-services';
import type { ChatgptModels } from '#models/chatgpt-models';
import { chatgptStatus, clearChatgptStatusCache } from '#models/chatgpt-status';
import { type ApiService, maxModels } from '#rules/models/api-services';
import { cliServicePrefix } from '#rules/models/model-refs';

type Figures = Pick<RefreshedModels, 'refreshedSources' | 'addedApiModels' | 'warnings'>;

/** Asks every service for its models, whatever is known of them. */
export async function refreshModels(
  services: CatalogServices,
  chatgptModels: ChatgptModels,
): Promise<Figures> {
  const { environment, cliAgents, quota } = services;
  const { effective: settings } = await loadSettings(environment);
  const codex = withConfiguredCodex(environment, settings);
  // Has to come before the questions below, which could otherwise be answered from what is
  // remembered.
  clearChatgptStatusCache(codex);
  cliAgents?.clearCache();
  quota?.clearCache();
  clearServiceModelsCache();
  chatgptModels.forget();

  // `chatgpt` is null when nobody is signed in. The last entry has no name here: `detect` is
  // called to look afresh, and its result is not used.
  const [chatgpt, platform, cliGroups, listed] = await settleAll([
    chatgptStatus(codex).then(({ loggedIn }) => (loggedIn ? chatgptModels.refresh(codex) : null)),
    readPlatformCatalog(services, { refresh: true }),
    cliAgents?.modelGroups(settings, { fresh: true }) ?? [],
    listApiModels(environment, settings['connection.services']),
    cliAgents?.detect(settings, { fresh: true }),
  ]);
  const addedApiModels = await addModels(environment, listed);
  await markAutoDetectCompleted(environment);
  // Comes after the write, so whoever reads the settings on this notice finds the new models.
  // `skipRefresh` stops `ModelCatalog.invalidate` before it asks ChatGPT again.
  services.invalidateModelCatalog({ skipRefresh: true });

  // Signed in to ChatGPT, the user's own Codex has nothing to add
  const codexAgent = `${cliServicePrefix}codex`;
  const agents = cliGroups.filter(({ id, ready }) => ready && !(chatgpt && id === codexAgent));
  // Platform and ChatGPT count for one each if they answered. With the platform, two CLI agents
  // and one service, and ChatGPT signed out, the sum is 1 + 2 + 1 = 4.
  const answered = [platform.canUse, chatgpt && !chatgpt.remoteFailed].filter(Boolean);
  return {
    refreshedSources: answered.length + agents.length + listed.length,
    addedApiModels,
    warnings: chatgpt?.authExpired ? ['chatgpt_auth_expired'] : [],
  };
}

interface ListedModels {
  readonly service: ApiService;
  readonly models: readonly string[];
}

/** Of the services that have a key and answer. */
async function listApiModels(
  environment: Environment,
  services: readonly ApiService[],
): Promise<ListedModels[]> {
  const lists = await Promise.all(
    services.map(async (service) => {
      // A service that fails looks like one that lists nothing, and the filter below drops both.
      const models = serviceModels(environment, service, { fresh: true });
      return { service, models: await models.catch(() => []) }; // the others may answer
    }),
  );
  return lists.filter(({ models }) => models.length > 0);
}

/** Lets the user choose from what the services list now. Returns how many models are new. */
async function addModels(
  environment: Environment,
  listed: readonly ListedModels[],
): Promise<number> {
  // `withModels` returns the same object when it has nothing to add, so identity is enough to tell
  // that no write is needed.
  if (listed.every(({ service, models }) => withModels(service, models) === service)) return 0;
  let added = 0;
  // Works on the services as they are at the time of the write, not on those that were asked. One
  // that was added meanwhile, or has another address now, finds no list and stays as it is.
  const addTo = (service: ApiService) => {
    const isListed = ({ service: { id, baseUrl } }: ListedModels) =>
      id === service.id && baseUrl === service.baseUrl; // the user may have changed it meanwhile
    const updated = withModels(service, listed.find(isListed)?.models ?? []);
    // Counts what was really stored: models beyond the limit are not in the figure.
    added += countModels(updated) - countModels(service);
    return updated;
  };
  await changeSetting(environment, null, {
    scope: 'user',
    key: 'connection.services',
    change: (services) => services.map(addTo),
  });
  return added;
}

/** A new service starts with two of its models; all others wait to be chosen. */
function withModels(service: ApiService, listed: readonly string[]): ApiService {
  const { models, disabledModels = [] } = service;
  const known = new Set([...models, ...disabledModels]);
  const news = listed.filter((model) => !known.has(model));
  // `splice` also takes the two out of `news`, so they are not disabled as well. Five models for a
  // new service become two enabled and three disabled. If the service knows even one model,
  // nothing is enabled by itself.
  const enabled = known.size === 0 ? news.splice(0, 2) : [];
  // The limit holds for old and new disabled models together; what does not fit is left out and is
  // new again next time.
  const disabled = news.slice(0, maxModels - disabledModels.length);
  if (enabled.length + disabled.length === 0) return service;
  return {
    ...service,
    models: [...models, ...enabled],
    disabledModels: [...disabledModels, ...disabled],
  };
}

/**
 * Enabled and disabled models both count, so the difference between two calls tells how many were
 * added.
 */
function countModels({ models, disabledModels = [] }: ApiService): number {
  return models.length + disabledModels.length;
}
