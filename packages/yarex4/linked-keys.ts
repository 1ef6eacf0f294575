import { Marked } from 'marked';
import { LruMap } from '#base/lru-map';

/** Whatever carries text; only one of its fields does. */
interface WithText {
  readonly body: {
    readonly content?: unknown;
    readonly brief?: unknown;
    readonly reasoning?: unknown;
  };
}

const linkStart = 'yarex:ref/';
const markdown = new Marked({ gfm: true }); // of our own: anybody may change the shared one
const keysByText = new LruMap<string, readonly string[]>(2000);

/** The reference keys that the text of a record links to, in the order of the text. */
export function linkedKeys({ body }: WithText): readonly string[] {
  const text = body.content || body.brief || body.reasoning;
  if (typeof text !== 'string' || !text.includes(linkStart)) return [];
  let keys = keysByText.get(text);
  if (!keys) {
    keys = findLinks(text).map((link) => link.slice(linkStart.length));
    keysByText.set(text, keys);
  }
  return keys;
}

function findLinks(text: string): string[] {
  const links: string[] = [];
  try {
    markdown.walkTokens(markdown.lexer(text), (token) => {
      const isLink = token.type === 'link' || token.type === 'image';
      if (isLink && token.href.startsWith(linkStart)) links.push(token.href);
    });
    return links;
  } catch {
    return []; // nested thousands deep: no page can show this text, so nobody sees a link in it
  }
}
