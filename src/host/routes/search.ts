import type { SearchView } from '#api/search';
import type { KeyHint } from '#api/services';
import { failure } from '#base/failure';
import { readCredentials, saveCredential } from '#config/credentials';
import { loadSettings } from '#config/settings';
import { get, post } from '#host/router';
import { searchKeys } from '#models/search-keys';
import { keyHint } from '#models/service-keys';
import { isSearchProvider, searchKey, searchProviderFor } from '#rules/models/search-providers';

/** The keys with which Sylvent searches the web for its agents. */
export const searchRoutes = [
  get('/api/search', async ({ studio: { environment } }): Promise<SearchView> => {
    const { effective: settings } = await loadSettings(environment);
    const keys = await searchKeys(environment, settings);
    const hasOwn = Boolean((await readCredentials(environment))[searchKey('deepseek')]);
    return {
      provider: searchProviderFor(settings, keys),
      keys: {
        bocha: keyHint(keys.bocha),
        tavily: keyHint(keys.tavily),
        deepseek: hasOwn ? keyHint(keys.deepseek) : null,
      },
      shared: !hasOwn && keys.deepseek !== null,
    };
  }),

  post('/api/search/key', async (call): Promise<KeyHint> => {
    const { provider, key } = await call.json();
    if (!isSearchProvider(provider)) throw failure('E_INPUT', '不认识的搜索服务。');
    const value = key === null ? null : String(key ?? '').trim();
    if (value !== null && !/^\S{1,1024}$/.test(value)) {
      throw failure('E_INPUT', '密钥格式不对：不能为空，也不能含空白。');
    }
    await saveCredential(call.studio.environment, searchKey(provider), value);
    return { key: keyHint(value) };
  }),
];
