import {
  indexProject,
  type SearchDocument,
  type SearchedState,
  type SearchIndex,
  type SearchResult,
} from './project-search/search-index.ts';
import { excerpt, score, searchTerms } from './project-search/search-text.ts';

export { indexProject } from './project-search/search-index.ts';
export {
  excerpt,
  readable,
  score,
  searchTerms,
  snippet,
  toSearchText,
} from './project-search/search-text.ts';

export interface SearchHit extends SearchResult {
  readonly score: number;
  readonly snippet: string;
}

const groups = [
  { id: 'cards', label: '卡片' },
  { id: 'conversations', label: '对话' },
  { id: 'experiments', label: '实验' },
] as const;

type GroupId = (typeof groups)[number]['id'];

export interface SearchGroup {
  readonly id: GroupId;
  readonly label: string;
  readonly total: number;
  readonly items: readonly SearchHit[];
}

export interface SearchOptions {
  readonly type?: GroupId | 'all';
  /** Messages of conversations outside the project, which the host has searched. */
  readonly external?: readonly SearchHit[];
}

const groupLimit = 5;
const typeLimit = 60;

export function searchProject(
  state: SearchedState,
  query: string,
  options?: SearchOptions,
): SearchGroup[] {
  return searchIndex(indexProject(state), query, options);
}

/** The same for many queries: the text is made ready only once. */
export function searchIndex(
  index: SearchIndex,
  query: string,
  { type = 'all', external = [] }: SearchOptions = {},
): SearchGroup[] {
  const terms = searchTerms(query);
  if (terms.length === 0) return [];
  const find = {
    cards: () => findHits(index.cards, terms),
    conversations: () => [
      // A conversation named so comes before turns that only speak of it.
      ...findHits(index.titles, terms).map((hit) => ({ ...hit, score: hit.score + 1 })),
      ...findHits(index.turns, terms),
      ...external,
    ],
    experiments: () => findHits(index.experiments, terms),
  };
  return groups.flatMap(({ id, label }) => {
    const hits = type === 'all' || type === id ? find[id]().sort(byRank) : [];
    const items = hits.slice(0, type === 'all' ? groupLimit : typeLimit);
    return items.length > 0 ? [{ id, label, total: hits.length, items }] : [];
  });
}

function findHits(documents: readonly SearchDocument[], terms: readonly string[]): SearchHit[] {
  return documents.flatMap((document) => {
    const points = score(terms, document);
    if (points === 0) return [];
    return { ...document.result, score: points, snippet: excerpt(document, terms) };
  });
}

function byRank(a: SearchHit, b: SearchHit): number {
  const [earlier = '', later = ''] = [a.time, b.time];
  return b.score - a.score || Number(earlier < later) - Number(earlier > later);
}
