import { Marked } from 'marked';

export interface MarkdownLink {
  readonly destination: string;
  readonly label: string;
}

const markdown = new Marked({ gfm: true }); // of our own: anybody may change the shared one

/** The links and images of a text whose destination begins so, in the order of the text. */
export function findLinks(text: string, start: string): MarkdownLink[] {
  if (!text.includes(start)) return [];
  const links: MarkdownLink[] = [];
  try {
    markdown.walkTokens(markdown.lexer(text), (token) => {
      const isLink = token.type === 'link' || token.type === 'image';
      if (!isLink || !token.href.startsWith(start)) return;
      links.push({ destination: token.href, label: token.text });
    });
    return links;
  } catch {
    return []; // nested thousands deep: no page can show this text, so nobody sees a link in it
  }
}
