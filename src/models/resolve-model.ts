/*
 * Finds the model for a run. `resolveModel` takes an explicit choice if there is one; otherwise
 * `findReadyModel` asks the platform, ChatGPT, the agents of others and the user's own services,
 * in that order. The lookups run one after another, so a later source is not read once an earlier
 * one has settled the matter. What comes out is a reference such as `mine/second` or null, which
 * `parseModel` turns into a target.
 */
import { type CatalogModel, readCachedModels } from '#agent/codex/model-catalogue';
import { withConfiguredCodex } from '#agent/codex/program';
import type { ChatgptStatus, PlatformCatalog } from '#api/connection';
import { codeOf } from '#base/failure';
import { readCredentials } from '#config/credentials';
import { readCachedServiceModels } from '#config/model-catalogue-cache';
import type { Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import { serviceKey } from '#rules/models/api-services';
import {
  chatgptService,
  type ModelTarget,
  modelRef,
  parseModel,
  platformService,
} from '#rules/models/model-refs';
import { platformModes, standardPlatformMode } from '#rules/models/platform-modes';
import { chatgptStatus } from './chatgpt-status.ts';
import type { ModelSources } from './sources.ts';

export interface ModelChoice {
  readonly settings: Settings;
  /** Whose setting counts; an experiment without one takes that of the agent. */
  readonly group?: 'agent' | 'experiment';
  /** Chosen for this one time. */
  readonly ref?: string | null;
  /** Of ChatGPT, where it is known already. */
  readonly status?: ChatgptStatus;
}

/** The model that was chosen, else the first that is ready. */
export async function resolveModel(
  sources: ModelSources,
  { settings, group = 'agent', ref, status }: ModelChoice,
): Promise<ModelTarget> {
  // `||` lets empty strings fall through as well. For an experiment with no model of its own and
  // an agent set to `of-agent`, the last line decides, and the result is `chatgpt/of-agent`.
  const chosen =
    ref ||
    sources.environment.SYLVENT_MODEL ||
    settings[`${group}.model`] ||
    settings['agent.model'];
  const services = settings['connection.services'];
  return parseModel(chosen || (await findReadyModel(sources, { settings, status })), services);
}

interface Known extends Pick<ModelChoice, 'settings' | 'status'> {
  /** Of the platform, where it is known already. */
  readonly catalog?: PlatformCatalog;
}

/** The model that answers when nobody has chosen one; null leaves the choice to ChatGPT. */
export async function findReadyModel(
  sources: ModelSources,
  { settings, status, catalog: known }: Known,
): Promise<string | null> {
  const { environment, cliAgents } = sources;
  const catalog = known ?? (await readCatalog(sources));
  const modes = platformModes(catalog);
  const standard = modes.find(({ ref }) => ref === standardPlatformMode);
  // Only an explicit `false` rules the mode out; a target that says nothing about `available`
  // counts as ready.
  if (catalog.canUse && standard && standard.target.available !== false) return standard.ref;

  const codex = withConfiguredCodex(environment, settings);
  const { loggedIn } = status ?? (await chatgptStatus(codex));
  // Final even when it is null: once signed in, ChatGPT chooses for itself and no later source is
  // tried.
  if (loggedIn) return findChatgptModel(codex);

  const usesAgents = Object.values(settings['connection.cliAgents']).some((agent) => agent.enabled);
  // Agents are asked only if at least one is enabled, and an empty answer moves on to the user's
  // own services.
  const agentModel = usesAgents && (await cliAgents?.readyDefault(settings));
  if (agentModel) return agentModel;

  const ownModel = await findOwnModel(environment, settings);
  // Without the right to use the platform, the search ends here, with null if no service is ready.
  // Otherwise the standard mode is named even when unavailable; a plain platform model is looked
  // for only if there are no modes at all.
  if (ownModel || catalog.canUse === false) return ownModel;
  // If it does not answer, at least it says why.
  return standard?.ref ?? (modes.length === 0 ? findPlatformModel(catalog) : null);
}

async function readCatalog({ platform }: ModelSources): Promise<PlatformCatalog> {
  // With `canUse` false, a platform that is absent or cannot be read is skipped like one that is
  // not allowed.
  const none = { enabled: false, canUse: false, models: [] };
  try {
    return (await platform?.catalog()) ?? none;
  } catch (error) {
    // A changed account must reach the caller; swallowed here, it would quietly lead to another
    // model.
    if (codeOf(error) === 'E_ACCOUNT_CHANGED') throw error;
    return none; // there are other models
  }
}

async function findChatgptModel(environment: Environment): Promise<string | null> {
  const catalogue =
    (await readCachedModels(environment)) ??
    (await readCachedServiceModels<CatalogModel | string>(environment, chatgptService.id));
  // The second cache may hold bare names; they are given the shape of catalogue entries, so that
  // one search serves both.
  const models = catalogue?.models.map((model) =>
    typeof model === 'string' ? { slug: model, isDefault: false } : model,
  );
  const model = models?.find(({ isDefault }) => isDefault) ?? models?.[0];
  return model ? modelRef(chatgptService.id, model.slug) : null;
}

/** Of the first API service that can be used. */
async function findOwnModel(environment: Environment, settings: Settings): Promise<string | null> {
  const credentials = await readCredentials(environment);
  // The test for a non-empty list is what makes the cast of `models[0]` below hold.
  const service = settings['connection.services'].find(
    ({ id, models }) => credentials[serviceKey(id)] && models.length > 0,
  );
  return service ? modelRef(service.id, service.models[0] as string) : null;
}

function findPlatformModel({ enabled, models }: PlatformCatalog): string | null {
  // A disabled platform offers nothing, which ends in null.
  const offered = enabled ? models.filter(({ available }) => available !== false) : [];
  const model = offered.find(({ isDefault }) => isDefault) ?? offered[0];
  return model ? modelRef(platformService.id, model.id) : null;
}
