import type { CachedServiceModels } from '#config/model-catalogue-cache';
import type { CatalogModel } from './catalog-model.ts';
import type { FetchedModels } from './fetch-models.ts';
import type { CachedCatalogue } from './read-cached-models.ts';

/** With `remoteFailed` and not `fromCache`, the models may not be those of the account. */
export interface CatalogProbe extends FetchedModels {
  readonly fromCache: boolean;
}

export interface Sources {
  readonly fetched: FetchedModels;
  /** What Codex itself keeps. */
  readonly cached: CachedCatalogue | null;
  /** What Sylvent keeps. */
  readonly kept: CachedServiceModels<CatalogModel> | null;
  /** With ChatGPT, in the Codex that came with the application. */
  readonly isSignedIn: boolean;
}

interface Choice {
  readonly probe: CatalogProbe;
  /** What Sylvent is to keep from now on; without `models`, those that it has. */
  readonly news?: {
    readonly models?: readonly CatalogModel[];
    readonly fetchedAt?: number;
    readonly authExpired: boolean;
  };
}

/** Finds the models of the account among all that is known. */
export function chooseModels({ fetched, cached, kept, isSignedIn }: Sources): Choice {
  const { authExpired } = fetched;
  // Codex caches what it learns of an account. Without a cache it told what every Codex knows.
  const remoteFailed = fetched.remoteFailed || (isSignedIn && !cached);
  if (!remoteFailed && fetched.models.length > 0) {
    const isCacheBetter = isSignedIn && !authExpired && cached && isShorterNow(cached, fetched);
    const { models } = isCacheBetter ? cached : fetched;
    const state = { models, authExpired: false };
    return { probe: { ...state, fromCache: false, remoteFailed }, news: state };
  }

  const keptAt = kept?.models.length ? kept.fetchedAt : -1;
  const known = cached && cached.fetchedAt >= keptAt ? cached.models : (kept?.models ?? []);
  const probe =
    known.length > 0
      ? { models: known, fromCache: true, remoteFailed: true, authExpired }
      : { ...fetched, fromCache: false, remoteFailed };
  if (cached && cached.fetchedAt > keptAt) {
    const fetchedAt = cached.fetchedAt || Date.now();
    return { probe, news: { models: cached.models, fetchedAt, authExpired } };
  }
  return keptAt >= 0 || authExpired ? { probe, news: { authExpired } } : { probe };
}

/** What Codex lists beyond a cache that it has just written is not the account's. */
function isShorterNow(cached: CachedCatalogue, { models }: FetchedModels): boolean {
  return Date.now() - cached.fetchedAt < 60_000 && cached.models.length < models.length;
}
