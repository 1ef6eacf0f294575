import { cutText } from '#base/cut-text';
import { hidden, redactSecrets } from '#rules/redact-secrets';

export interface ResponsePreview {
  readonly text: string;
  readonly truncated: boolean;
}

/** The beginning of what a model service answered, without the user's key and other secrets. */
export function modelResponsePreview(
  raw: string | undefined,
  key: string | undefined,
): ResponsePreview | null {
  if (!raw?.trim()) return null;
  const safe = hideKey(raw, key); // first of all: a cut could leave half of the key
  const head = cutText(safe, 20_000); // a page of many megabytes would hold up everybody
  const text = hideUnprintable(hideAddresses(hideHeaders(head)));
  const characters = [...redactSecrets(text).text];
  return {
    text: characters.slice(0, 2000).join(''),
    truncated: characters.length > 2000 || head.length < safe.length,
  };
}

function hideKey(text: string, key: string | undefined): string {
  if (!key) return text;
  const forms = [key, encodeURIComponent(key), JSON.stringify(key).slice(1, -1)];
  return forms.reduce((rest, form) => rest.replaceAll(form, hidden), text);
}

function hideHeaders(text: string): string {
  return text.replace(
    /^((?:proxy-)?authorization|(?:set-)?cookie)([ \t]*:[ \t]*).+/gim,
    `$1$2${hidden}`,
  );
}

/** Takes names, passwords, queries and fragments out of addresses, those with `\/` of JSON included. */
function hideAddresses(text: string): string {
  return text.replace(
    /(https?:(?:\\?\/){2})([^\s"<>/?#]*@)?([^\s"<>?#]*)([?#][^\s"<>]*)?/gi,
    (_, scheme: string, user: string | undefined, path: string, rest: string | undefined) =>
      `${scheme}${user ? `${hidden}@` : ''}${path}${rest ? rest[0] + hidden : ''}`,
  );
}

/** What would not be seen, or would turn the text around it. */
function hideUnprintable(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
  return text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f-\x9f\u202a-\u202e\u2066-\u2069]/g, '\ufffd');
}
