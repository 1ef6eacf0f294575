/*
 * Builds the model menu from settings, credentials, the platform's catalogue, CLI agents and the
 * ChatGPT subscription. Settings come first, since the other sources are asked with them, and
 * ChatGPT's models are listed once its status says that somebody is signed in. The groups keep a
 * fixed order: platform, ChatGPT, CLI agents, then the user's services as they stand in the
 * settings.
 */
import { withConfiguredCodex } from '#agent/codex/program';
import type { PlatformCatalog } from '#api/connection';
import type { MenuModel, ModelGroup, ModelMenu } from '#api/models';
import { readCredentials } from '#config/credentials';
import type { Settings } from '#config/setting-keys';
import { loadSettings } from '#config/settings';
import { readPlatformCatalog } from '#models/catalog-services';
import { chatgptStatus } from '#models/chatgpt-status';
import { findReadyModel } from '#models/resolve-model';
import type { ModelSources } from '#models/sources';
import { type ApiService, serviceKey } from '#rules/models/api-services';
import { chatgptService, modelRef, platformService } from '#rules/models/model-refs';
import { platformModes } from '#rules/models/platform-modes';

/** Every model that a turn can use, and the one that answers when nobody has chosen. */
export async function readModelMenu(
  sources: ModelSources,
  listChatgptModels: (settings: Settings) => Promise<readonly MenuModel[]>,
): Promise<ModelMenu> {
  const { environment, cliAgents } = sources;
  const [{ effective: settings }, credentials] = await Promise.all([
    loadSettings(environment),
    readCredentials(environment),
  ]);
  const [status, cliGroups, catalog] = await Promise.all([
    chatgptStatus(withConfiguredCodex(environment, settings)),
    cliAgents?.modelGroups(settings) ?? [],
    readPlatformCatalog(sources),
  ]);
  // Signed out, the group stays in the menu with no models and `ready: false`.
  const chatgptModels = status.loggedIn ? await listChatgptModels(settings) : [];
  // Hands on what has just been read, so that the search for a default does not ask the platform a
  // second time. If it finds nothing or fails, ChatGPT's own default is next, and then null.
  const known = { settings, status, catalog };
  const ready = await findReadyModel(sources, known).catch(() => null); // the user chooses another
  return {
    default: ready ?? chatgptModels.find(({ isDefault }) => isDefault)?.ref ?? null,
    env: environment.SYLVENT_MODEL || null,
    groups: [
      ...(catalog.enabled ? [platformGroup(catalog)] : []),
      {
        id: chatgptService.id,
        name: chatgptService.name,
        ready: status.loggedIn,
        authMethod: status.method,
        models: chatgptModels,
      },
      ...cliGroups,
      ...settings['connection.services'].map((service) =>
        serviceGroup(service, { ready: Boolean(credentials[serviceKey(service.id)]) }),
      ),
    ],
    ...(catalog.credits != null && { platform: { credits: catalog.credits } }),
  };
}

/** First what most people choose from, then each model by itself. */
function platformGroup(catalog: PlatformCatalog): ModelGroup {
  // The order of the fields matters: `details` may hold the efforts of the target model, and the
  // single effort of the mode has to replace them. The target's `isDefault` is dropped, so a mode
  // does not carry it.
  const modes = platformModes(catalog).map(({ id: mode, ref, effort, target, summary }) => {
    const { id, name, isDefault, ...details } = target;
    return {
      ...details,
      ref,
      mode,
      name: mode,
      targetModelId: id,
      targetModelName: name || id,
      ...(summary && { summary }),
      efforts: [effort],
      defaultEffort: effort,
    };
  });
  // These overwrite the platform's own fields: an empty or absent name gives way to the id.
  const models = catalog.models.map((model) => ({
    ...model,
    ref: modelRef(platformService.id, model.id),
    slug: model.id,
    name: model.name || model.id,
  }));
  const { id, name } = platformService;
  // `canUse` may be absent, which counts as not ready.
  return { id, name, ready: catalog.canUse === true, models: [...modes, ...models] };
}

function serviceGroup({ id, name, models }: ApiService, { ready }: { ready: boolean }): ModelGroup {
  // Turns just the enabled models into entries; `disabledModels` stays out of the menu. The id
  // serves as the name, as the settings hold nothing else about a model.
  const toModel = (slug: string) => ({
    ref: modelRef(id, slug),
    slug,
    name: slug,
    description: '',
  });
  return { id, name, ready, models: models.map(toModel) };
}
