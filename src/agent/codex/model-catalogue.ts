/*
 * Gathers the models of an account from three sources (a Codex started to be asked, the cache file
 * that Codex writes, and a list in the user's cache) and has chooseModels decide between them. The
 * decision is written back, so that a later probe with the same key can fall back on it. The
 * arguments for a start take a shorter path: they rest on Codex's cache file alone, and a probe in
 * the background renews what is old.
 */
import { lstat, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelConnection } from '#agent/agent-run';
import { shareRunning } from '#base/share-running';
import {
  modelCatalogTtlMs,
  readCachedServiceModels,
  setCachedServiceAuthState,
  writeCachedServiceModels,
} from '#config/model-catalogue-cache';
import type { Environment } from '#config/user-paths';
import { chatgptService } from '#rules/models/model-refs';
import { writeAtomic } from '#system/write-file';
import type { CatalogModel } from './model-catalogue/catalog-model.ts';
import { type CatalogProbe, chooseModels } from './model-catalogue/choose-models.ts';
import { type FetchedModels, fetchModelsFromCodex } from './model-catalogue/fetch-models.ts';
import { modelsCachePath, readCachedModels } from './model-catalogue/read-cached-models.ts';
import { codexHome, packagedCodexVersion } from './program.ts';
import { codexSetting } from './setting.ts';

export type { CatalogModel, CatalogProbe };
export { fetchModelsFromCodex, readCachedModels };

interface ProbeOptions {
  /** Has Codex renew its sign-in first. */
  readonly refreshToken?: boolean;
  /** Under which the list is kept in the user's cache. */
  readonly cacheKey?: string | null;
}

const running = new Map<string, Promise<FetchedModels>>();

/** The models of the signed-in account: from its service, or else those known from before. */
export async function probeCodexModels(
  environment: Environment,
  { refreshToken = false, cacheKey = null }: ProbeOptions = {},
): Promise<CatalogProbe> {
  const home = codexHome(environment);
  // The cache key is not part of the question: it matters only for what is read and written after
  // the fetch, so callers with different keys can share one answer.
  const question = JSON.stringify([home, environment.SYLVENT_CODEX, refreshToken]);
  const fetched = await shareRunning(running, question, () =>
    fetchModelsFromCodex(environment, { refreshToken }),
  );
  // These are read after the fetch, because the Codex that just ran may have rewritten its cache
  // file, and chooseModels weighs the age of that file.
  const [cached, kept, isSignedIn] = await Promise.all([
    readCachedModels(environment),
    readCachedServiceModels<CatalogModel>(environment, cacheKey),
    !environment.SYLVENT_CODEX && hasChatgptSignIn(home),
  ]);
  const { probe, news } = chooseModels({ fetched, cached, kept, isSignedIn });
  if (news?.models) await writeCachedServiceModels(environment, cacheKey, news);
  else if (news) await setCachedServiceAuthState(environment, cacheKey, news);
  return probe;
}

export async function listModels(environment: Environment): Promise<readonly CatalogModel[]> {
  return (await probeCodexModels(environment)).models;
}

/**
 * Arguments with which Codex knows the account's models without asking its service. What is old is
 * renewed meanwhile, for the next start.
 */
export async function prepareModelCatalogArgs(
  environment: Environment,
  connection?: Pick<ModelConnection, 'service'> | null,
): Promise<string[]> {
  // The default fills in for a missing connection or an undefined service, but not for a service
  // that is null.
  const { service = chatgptService.id } = connection ?? {};
  const usesPackaged = packagedCodexVersion && !environment.SYLVENT_CODEX;
  const isKnown = usesPackaged && service === chatgptService.id;
  const cached = isKnown && (await readCachedModels(environment));
  if (!cached) return [];
  const isForeign = cached.clientVersion !== packagedCodexVersion;
  // With a lifetime of 60 minutes, a list of 59 minutes is left alone and one of exactly 60 is
  // renewed. An unknown time is 0 and so counts as old.
  if (isForeign || Date.now() - cached.fetchedAt >= modelCatalogTtlMs(environment)) {
    const renewed = probeCodexModels(environment, { cacheKey: chatgptService.id });
    // Nobody awaits this probe, so without a handler a failed write would become an unhandled
    // rejection.
    renewed.catch(() => {}); // the next start tries again
  }
  if (isForeign) return []; // Codex does not start with a catalogue that lacks what it needs
  const file = join(codexHome(environment), 'model_catalog.json');
  if (!(await isCurrent(file, modelsCachePath(environment)))) {
    // The raw models keep the hidden entries and the fields that CatalogModel drops.
    await writeAtomic(file, `${JSON.stringify({ models: cached.rawModels })}\n`, 0o600);
  }
  return codexSetting('model_catalog_json', file);
}

async function hasChatgptSignIn(home: string): Promise<boolean> {
  try {
    const { tokens } = JSON.parse(await readFile(join(home, 'auth.json'), 'utf8'));
    // One token that is not empty is enough, expired or not. A file without `tokens` throws here
    // and counts as not signed in.
    return Boolean(tokens.access_token || tokens.refresh_token || tokens.id_token);
  } catch {
    return false;
  }
}

async function isCurrent(file: string, source: string): Promise<boolean> {
  try {
    const [made, from] = await Promise.all([lstat(file), stat(source)]);
    // A link is no file to lstat, and so never current. A size of 2 or less, such as a bare `{}`,
    // does not count either, while equal times do.
    return made.isFile() && made.size > 2 && made.mtimeMs >= from.mtimeMs;
  } catch {
    return false;
  }
}
