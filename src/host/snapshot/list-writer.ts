import { setImmediate as nextTurn } from 'node:timers/promises';
import { type JsonText, jsonList, jsonText } from './json-text.ts';

/**
 * Writes lists of things that never change once they are final. Each is written once, for as long
 * as it is around; others are served while there are many new ones.
 */
export function createListWriter<Item extends object>(
  show: (item: Item) => unknown,
  isFinal: (item: Item) => boolean = () => true,
): (items: readonly Item[]) => Promise<JsonText> {
  const kept = new WeakMap<Item, JsonText>();
  return async (items) => {
    const texts: JsonText[] = [];
    let newBytes = 0;
    for (const item of items) {
      const text = kept.get(item) ?? jsonText(show(item));
      texts.push(text);
      if (kept.has(item)) continue;
      if (isFinal(item)) kept.set(item, text);
      newBytes += text.pieces[0].length;
      if (newBytes < turnBytes) continue;
      await nextTurn();
      newBytes = 0;
    }
    return jsonList(texts);
  };
}

/** Takes some 5 ms. */
const turnBytes = 256 * 1024;
