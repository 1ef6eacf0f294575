/*
 * Gathers what the settings page shows of keys, ChatGPT, CLI agents and the platform. Settings and
 * credentials are read first, because the ChatGPT status and the search for agents depend on the
 * settings; the other sources are then read side by side. Keys leave here as the hints that
 * `keyHint` makes. That a sign-in has expired is taken from the cached ChatGPT models and added to
 * the status.
 */
import { withConfiguredCodex } from '#agent/codex/program';
import type { ConnectionView } from '#api/connection';
import { readCredentials } from '#config/credentials';
import { readAutoDetectState, readCachedServiceModels } from '#config/model-catalogue-cache';
import { loadSettings } from '#config/settings';
import { keyHint } from '#models/api-services/service-keys';
import { type CatalogServices, readPlatformCatalog } from '#models/catalog-services';
import { chatgptStatus } from '#models/chatgpt-status';
import { type ApiService, serviceKey } from '#rules/models/api-services';
import { chatgptService } from '#rules/models/model-refs';

export interface ConnectionOptions {
  /** Looks again for what is installed on this computer. */
  readonly rescan?: boolean;
  /** Waits for the catalogue of the platform. */
  readonly includePlatform?: boolean;
}

/** What the settings page shows of everything that answers with a model. */
export async function readConnection(
  services: CatalogServices,
  { rescan = false, includePlatform = false }: ConnectionOptions,
): Promise<ConnectionView> {
  const { environment, cliAgents, login } = services;
  const [{ effective: settings }, credentials] = await Promise.all([
    loadSettings(environment),
    readCredentials(environment),
  ]);
  // Unless the caller wants to wait for the platform, `isPatient` is false, and a slow platform
  // does not hold up the page.
  const [chatgpt, kept, agents, platform, { lastAutoDetectAt }] = await Promise.all([
    chatgptStatus(withConfiguredCodex(environment, settings)),
    readCachedServiceModels(environment, chatgptService.id),
    cliAgents?.detect(settings, { fresh: rescan }) ?? [],
    readPlatformCatalog(services, { isPatient: includePlatform }),
    readAutoDetectState(environment),
  ]);

  // With `a` as default key, the entry for `a` comes first, then the one stored for the service
  // without a key id. Other keys have no such second place, and a key that is not found gives
  // null.
  const hintOf = ({ id, defaultKey }: ApiService, keyId = defaultKey) => {
    const isDefault = keyId === defaultKey;
    const key = credentials[serviceKey(id, keyId)] ?? (isDefault && credentials[serviceKey(id)]);
    return typeof key === 'string' ? keyHint(key) : null;
  };
  const apiServices = settings['connection.services'];
  return {
    keys: Object.fromEntries(apiServices.map((service) => [service.id, hintOf(service)])),
    namedKeys: Object.fromEntries(
      apiServices.map((service) => {
        // A service without named keys gets an empty object, so looking up its id still works.
        const hints = service.keys?.map((key) => [key.id, hintOf(service, key.id)]) ?? [];
        return [service.id, Object.fromEntries(hints)];
      }),
    ),
    chatgpt: chatgpt.loggedIn && kept?.authExpired ? { ...chatgpt, authExpired: true } : chatgpt,
    cliAgents: agents,
    platform,
    login: login.view(),
    lastAutoDetectAt: lastAutoDetectAt || null,
  };
}
