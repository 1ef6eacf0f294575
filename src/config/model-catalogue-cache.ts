import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { codeOf } from '#base/failure';
import { isObject } from '#base/is-object';
import { readNumber } from '#base/read-number';
import { createJsonFiles, type JsonMap } from './json-files.ts';
import { type Environment, userSettingsPath } from './user-paths.ts';

interface Entry<Model = unknown> {
  readonly models: readonly Model[];
  /** In milliseconds; 0 when nothing was ever fetched. */
  readonly fetchedAt: number;
  readonly authExpired: boolean;
}

export interface CachedServiceModels<Model> extends Entry<Model> {
  readonly fresh: boolean;
}

/** Names a list in the cache. Whoever owns it knows the form of its models. */
type Key = string | null;

const files = createJsonFiles({
  what: '模型目录缓存',
  unreadable: (file) => `模型目录缓存无法读取（${file}）`,
  end: '\n',
});

/** How long a list of models counts as fresh. */
export function modelCatalogTtlMs(environment: Environment): number {
  const told = readNumber(environment.SYLVENT_MODEL_CACHE_TTL_MS) ?? 0;
  return told > 0 ? told : 24 * 60 * 60 * 1000;
}

/** The models that a service had when it was last asked. */
export async function readCachedServiceModels<Model>(
  environment: Environment,
  key: Key,
): Promise<CachedServiceModels<Model> | null> {
  if (!key) return null;
  const entry = findEntry<Model>(await readCache(environment), key);
  if (entry.models.length === 0 && !entry.authExpired) return null;
  return { ...entry, fresh: entry.models.length > 0 && isFresh(environment, entry.fetchedAt) };
}

/** An empty list is no news: what was known stays. */
export async function writeCachedServiceModels(
  environment: Environment,
  key: Key,
  { models, fetchedAt = Date.now(), authExpired = false }: Partial<Entry>,
): Promise<void> {
  if (!models?.length) return;
  await changeEntry(environment, key, () => ({ models, fetchedAt, authExpired }));
}

export async function setCachedServiceAuthState(
  environment: Environment,
  key: Key,
  { authExpired }: { readonly authExpired: boolean },
): Promise<void> {
  await changeEntry(environment, key, (entry) => ({ ...entry, authExpired }));
}

export async function clearCachedServiceModels(environment: Environment, key: Key): Promise<void> {
  await changeEntry(environment, key, () => undefined);
}

/** When all services were last asked for their models, and whether it is time to do it again. */
export async function readAutoDetectState(
  environment: Environment,
): Promise<{ lastAutoDetectAt: number; due: boolean }> {
  const lastAutoDetectAt = toTime((await readCache(environment)).lastAutoDetectAt);
  return { lastAutoDetectAt, due: !isFresh(environment, lastAutoDetectAt) };
}

export async function markAutoDetectCompleted(
  environment: Environment,
  at = Date.now(),
): Promise<void> {
  await changeCache(environment, (stored) => ({ ...stored, lastAutoDetectAt: at }));
}

function isFresh(environment: Environment, time: number): boolean {
  return Date.now() - time < modelCatalogTtlMs(environment);
}

function findEntry<Model>({ services }: JsonMap, key: string): Entry<Model> {
  const { models, fetchedAt, authExpired } = Object(Object(services)[key]);
  return {
    models: Array.isArray(models) ? models : [],
    fetchedAt: toTime(fetchedAt),
    authExpired: authExpired === true,
  };
}

function toTime(value: unknown): number {
  return typeof value === 'number' ? value : 0;
}

/** What is undefined is not written. */
async function changeEntry(
  environment: Environment,
  key: Key,
  change: (entry: Entry) => Entry | undefined,
): Promise<void> {
  if (!key) return;
  await changeCache(environment, (stored) => {
    const entry = change(findEntry(stored, key));
    const changed = entry && { ...entry, authExpired: entry.authExpired || undefined };
    const others = isObject(stored.services) ? stored.services : {};
    return { ...stored, services: { ...others, [key]: changed } };
  });
}

function readCache(environment: Environment): Promise<JsonMap> {
  return files.read(modelCatalogCachePath(environment)).catch(() => ({})); // it is fetched again
}

/** Never fails, since whatever is not kept is fetched again. */
async function changeCache(
  environment: Environment,
  change: (stored: JsonMap) => JsonMap,
): Promise<void> {
  const file = modelCatalogCachePath(environment);
  const write = () =>
    files.change(file, (stored) => ({ version: 1, lastAutoDetectAt: 0, ...change(stored) }));
  await write()
    .catch(async (error) => {
      if (codeOf(error) !== 'E_STATE') throw error;
      await rm(file, { force: true }); // damaged, and nobody else would ever mend it
      await write();
    })
    .catch(() => {});
}

function modelCatalogCachePath(environment: Environment): string {
  return (
    environment.SYLVENT_MODEL_CACHE ||
    join(dirname(userSettingsPath(environment)), 'model-catalog-cache.json')
  );
}
