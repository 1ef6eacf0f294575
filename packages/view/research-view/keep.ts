import type { Derived } from '#base/derived';
import { Fetched, mapFetched } from '#base/fetched';

/** The value of a key, computed when nothing has computed it since it changed. */
export type Keep = <Value>(key: string, compute: () => Value) => Value;

/** Computes little by little where there is much to compute: others have requests to answer. */
export function keepInTurns(derived: Derived): Keep {
  const turns = new Fetched(() => new Promise<void>((go) => setTimeout(go)), { limit: 1 });
  let left = turnLength;
  return (key, compute) =>
    derived.get(key, () => {
      if (left === 0) {
        turns.get('next'); // throws until the others had theirs
        turns.forget('next');
        left = turnLength;
      }
      left--;
      return compute();
    });
}

/** Like `mapFetched`, but does not go through all that is left once its turn is over. */
export function mapInTurns<Item, Result>(
  items: readonly Item[],
  map: (item: Item) => Result,
): readonly Result[] {
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += turnLength) {
    results.push(...mapFetched(items.slice(start, start + turnLength), map));
  }
  return results;
}

/** So many nodes and references take some 20 ms. */
const turnLength = 500;
