/*
 * Finds the model names a service offers, sending a request only when no recent list is at hand or
 * a fresh one is wanted. Memory is searched first, then the stored cache, under one key made of
 * the address and a hint of the API key. When the service fails or names nothing, an older list
 * stands in, then the provider's preset.
 */
import { LruMap } from '#base/lru-map';
import {
  modelCatalogTtlMs,
  readCachedServiceModels,
  writeCachedServiceModels,
} from '#config/model-catalogue-cache';
import type { Environment } from '#config/user-paths';
import type { ApiService } from '#rules/models/api-services';
import { isModelName } from '#rules/models/model-names';
import { providerFor } from '#rules/models/model-providers';
import { callService, type ServiceFailure } from './call-service.ts';
import { explainFailure } from './explain-failure.ts';
import { keyHint, serviceKeyOf } from './service-keys.ts';

interface KnownModels {
  readonly models: readonly string[];
  /** In milliseconds. */
  readonly fetchedAt: number;
}

/** By address and key; also of services that do not list their models. */
const known = new LruMap<string, KnownModels>(100);

/** The names of the models to choose from; none without a key. */
export async function serviceModels(
  environment: Environment,
  { id, baseUrl }: Pick<ApiService, 'id' | 'baseUrl'>,
  { fresh = false } = {},
): Promise<readonly string[]> {
  const key = await serviceKeyOf(environment, { id });
  if (!key) return [];
  const cacheKey = `api:${baseUrl} ${keyHint(key)}`;
  const last =
    known.get(cacheKey) ?? (await readCachedServiceModels<string>(environment, cacheKey));
  if (last && !fresh && Date.now() - last.fetchedAt < modelCatalogTtlMs(environment)) {
    return last.models;
  }
  const preset = toNames(providerFor(baseUrl)?.models ?? []);
  let listed: readonly string[] = [];
  try {
    const { data } = await callService({ baseUrl, key }, '/models');
    // Object() keeps a null entry from throwing here.
    listed = toNames(data.map((model: unknown) => Object(model).id));
  } catch (error) {
    // The old list keeps its old fetchedAt, so an expired one leads to another request at the next
    // call.
    if (last) return last.models;
    if (preset.length === 0)
      throw new Error(explainFailure(error as ServiceFailure, baseUrl), { cause: error });
  }
  const models = listed.length > 0 ? listed : (last?.models ?? preset);
  if (models.length > 0) known.set(cacheKey, { models, fetchedAt: Date.now() });
  await writeCachedServiceModels(environment, cacheKey, { models: listed });
  return models;
}

export function clearServiceModelsCache(): void {
  known.clear();
}

function toNames(values: readonly unknown[]): string[] {
  // Duplicates go before sorting: b, a, b becomes a, b.
  return [...new Set(values.filter(isModelName))].sort((a, b) => a.localeCompare(b));
}
