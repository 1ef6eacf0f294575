import { LruMap } from '#base/lru-map';
import { findLinks } from './markdown-links.ts';

/** Whatever carries text; only one of its fields does. */
interface WithText {
  readonly body: {
    readonly content?: unknown;
    readonly brief?: unknown;
    readonly reasoning?: unknown;
  };
}

const linkStart = 'yarex:ref/';
const keysByText = new LruMap<string, readonly string[]>(2000);

/** The reference keys that the text of a record links to, in the order of the text. */
export function linkedKeys({ body }: WithText): readonly string[] {
  const text = body.content || body.brief || body.reasoning;
  if (typeof text !== 'string' || !text.includes(linkStart)) return [];
  let keys = keysByText.get(text);
  if (!keys) {
    keys = findLinks(text, linkStart).map(({ destination }) => destination.slice(linkStart.length));
    keysByText.set(text, keys);
  }
  return keys;
}
