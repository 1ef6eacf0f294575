import type { LruMap } from './lru-map.ts';

/** One answer for all who ask for the same; after a failure the next one asks anew. */
export function remember<T>(
  answers: LruMap<string, Promise<T>>,
  key: string,
  ask: () => Promise<T>,
): Promise<T> {
  const known = answers.get(key);
  if (known) return known;
  const answer = ask();
  answers.set(key, answer);
  answer.catch(() => answers.delete(key));
  return answer;
}
