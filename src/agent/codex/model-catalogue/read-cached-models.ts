import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codexHome } from '#agent/codex/program';
import type { Environment } from '#config/user-paths';
import { isModelName } from '#rules/models/model-names';
import { type CatalogModel, toCatalogModel } from './catalog-model.ts';

/** What Codex learned when it last reached its service. */
export interface CachedCatalogue {
  readonly models: readonly CatalogModel[];
  /** In milliseconds; 0 when unknown. */
  readonly fetchedAt: number;
  /** Of the Codex that wrote it. */
  readonly clientVersion: string | null;
  /** The models as Codex wrote them, also those that are not shown. */
  readonly rawModels: readonly unknown[];
}

export function modelsCachePath(environment: Environment): string {
  return join(codexHome(environment), 'models_cache.json');
}

/** Null when it holds nothing to choose from, for whatever reason. */
export async function readCachedModels(environment: Environment): Promise<CachedCatalogue | null> {
  try {
    const cache = JSON.parse(await readFile(modelsCachePath(environment), 'utf8'));
    const models = toModels(cache.models);
    if (models.length === 0) return null;
    return {
      models,
      fetchedAt: Date.parse(cache.fetched_at) || 0,
      clientVersion: typeof cache.client_version === 'string' ? cache.client_version : null,
      rawModels: cache.models,
    };
  } catch {
    return null; // there is none yet, or Codex is writing it
  }
}

/** The most important first, and that one is the default. */
function toModels(raw: readonly unknown[]): CatalogModel[] {
  return raw
    .map(Object)
    .filter(({ slug, visibility }) => isModelName(slug) && !hidden.includes(visibility))
    .sort((a, b) => rank(a) - rank(b))
    .map((model, index) =>
      toCatalogModel({
        slug: model.slug,
        name: model.display_name,
        description: model.description,
        levels: model.supported_reasoning_levels,
        defaultEffort: model.default_reasoning_level ?? model.defaultReasoningEffort,
        isDefault: index === 0,
      }),
    );
}

const hidden: readonly unknown[] = ['hide', 'none'];

function rank({ priority }: { readonly priority?: unknown }): number {
  return typeof priority === 'number' ? priority : Number.MAX_VALUE;
}
