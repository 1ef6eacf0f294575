import type { SearchProvider } from '#rules/models/search-providers';

/** The answer of `GET /api/search`. */
export interface SearchView {
  /** With whom a turn searches the web as things are now. */
  readonly provider: SearchProvider;
  /** Their ends only. */
  readonly keys: Readonly<Record<SearchProvider, string | null>>;
  /** DeepSeek searches with the key of the user's API service. */
  readonly shared: boolean;
}
