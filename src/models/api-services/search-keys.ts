/*
 * Collects a key or null for every search provider from the stored credentials. If DeepSeek has no
 * key of its own for searching, the key of a configured model service at its host fills the gap.
 */
import { readCredentials } from '#config/credentials';
import type { Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import {
  deepseekHost,
  type SearchKeys,
  searchKey,
  searchProviders,
} from '#rules/models/search-providers';
import { serviceKeyOf } from './service-keys.ts';

/** The keys for searching the web. DeepSeek takes those of its models as well. */
export async function searchKeys(
  environment: Environment,
  settings: Pick<Settings, 'connection.services'>,
): Promise<SearchKeys> {
  const credentials = await readCredentials(environment);
  // An empty entry becomes null as well, so it doesn't stand in the way of the fallback below.
  const keys = Object.fromEntries(
    searchProviders.map((provider) => [provider, credentials[searchKey(provider)] || null]),
  ) as SearchKeys;
  if (keys.deepseek) return keys;
  // The first match decides: if that service has no key, the result is null and later ones aren't
  // tried.
  const service = settings['connection.services'].find(({ baseUrl }) => deepseekHost(baseUrl));
  if (!service) return keys;
  const { id, defaultKey: keyId } = service;
  return { ...keys, deepseek: await serviceKeyOf(environment, { id, keyId }) };
}
