import { chatgptService, type ModelService } from './model-refs.ts';

/** `native` is the agent's own search tool, `host` the one that Sylvent lends it. */
export type SearchMode = 'native' | 'host' | 'none';

export function searchMode(
  settings: { readonly [key: string]: unknown },
  service: ModelService,
): SearchMode {
  const provider = settings['search.provider'];
  if (provider && provider !== 'native') return 'host';
  if (nativeSearch(service)) return 'native';
  return provider ? 'none' : 'host';
}

/** Whether the agent can search the web by itself when this service answers it. */
export function nativeSearch({ id, wire, search }: ModelService): boolean {
  return id === chatgptService.id || (search === true && wire !== 'chat');
}
