import { providers } from './model-providers.ts';

/** The services through which Sylvent searches the web for an agent that cannot do so itself. */
export const searchProviders = ['bocha', 'tavily', 'deepseek'] as const;

export type SearchProvider = (typeof searchProviders)[number];
export type SearchKeys = Readonly<Record<SearchProvider, string | null>>;

export function isSearchProvider(value: unknown): value is SearchProvider {
  return searchProviders.some((provider) => provider === value);
}

/** Where the credentials hold the key of a provider. */
export function searchKey(provider: SearchProvider): string {
  return `search.${provider}`;
}

/** The provider that a turn searches with. */
export function searchProviderFor(
  { 'search.provider': chosen }: { readonly 'search.provider': string },
  keys: SearchKeys,
): SearchProvider {
  if (isSearchProvider(chosen)) return chosen;
  return keys.deepseek ? 'deepseek' : 'bocha';
}

/** Whether a model service is that of DeepSeek, whose keys are good for searching as well. */
export function deepseekHost(baseUrl: string): boolean {
  const deepseek = providers.find(({ id }) => id === 'deepseek');
  const host = URL.parse(baseUrl)?.hostname;
  return host !== undefined && host === URL.parse(deepseek?.baseUrl ?? '')?.hostname;
}
