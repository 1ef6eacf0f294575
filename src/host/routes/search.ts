/*
 * Shows which provider would search the web and with what keys, and saves those keys. Keys leave
 * the host only as hints. A saved key belongs to search alone, but DeepSeek can also borrow the
 * key of its model service, so reading compares the two sources.
 */
import type { SearchView } from '#api/search';
import type { KeyHint } from '#api/services';
import { failure } from '#base/failure';
import { saveCredential } from '#config/credentials';
import { loadSettings } from '#config/settings';
import { get, post } from '#host/router';
import { searchKeys } from '#models/api-services/search-keys';
import { assertKey, keyHint } from '#models/api-services/service-keys';
import { isSearchProvider, searchKey, searchProviderFor } from '#rules/models/search-providers';

/** The keys with which Sylvent searches the web for its agents. */
export const searchRoutes = [
  get('/api/search', async ({ studio: { environment } }): Promise<SearchView> => {
    const { effective: settings } = await loadSettings(environment);
    // With an empty list of services there is nothing to borrow from, so this yields the keys
    // saved for search itself. The next call uses the real settings and yields those that can be
    // used.
    const own = await searchKeys(environment, { 'connection.services': [] });
    const usable = await searchKeys(environment, settings);
    return {
      provider: searchProviderFor(settings, usable),
      keys: {
        bocha: keyHint(own.bocha),
        tavily: keyHint(own.tavily),
        deepseek: keyHint(own.deepseek),
      },
      shared: usable.deepseek !== own.deepseek,
    };
  }),

  post('/api/search/key', async (call): Promise<KeyHint> => {
    const { provider, key } = await call.json();
    if (!isSearchProvider(provider)) throw failure('E_INPUT', '不认识的搜索服务。');
    // Null asks for removal and must stay null. A missing key becomes an empty text instead, so
    // that the check below refuses it and a forgotten field cannot delete a key.
    const value = key === null ? null : String(key ?? '').trim();
    // The check comes before saving, so a refused key leaves the stored one in place.
    if (value !== null) assertKey(value, '密钥格式不对：不能为空，也不能含空白。');
    await saveCredential(call.studio.environment, searchKey(provider), value);
    return { key: keyHint(value) };
  }),
];
