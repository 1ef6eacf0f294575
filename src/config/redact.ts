import { homedir } from 'node:os';
import { cutText } from '#base/cut-text';

export interface Person {
  readonly home?: string | undefined;
  readonly user?: string | undefined;
}

const MESSAGE_LIMIT = 300;

/** A short text of an error for strangers: without names, addresses, paths to the user and secrets. */
export function redact(
  value: unknown,
  { home = homedir(), user = process.env.USER ?? process.env.USERNAME ?? '' }: Person = {},
): string {
  let text = String(value ?? '');
  if (home.length > 1) text = text.replaceAll(home, '~'); // for some services it is `/`
  if (user.length > 2) text = text.replace(wholeWord(user), '<user>');
  for (const [pattern, shown] of patterns) text = text.replace(pattern, shown);
  return text.length > MESSAGE_LIMIT ? `${cutText(text, MESSAGE_LIMIT)}…` : text;
}

/** Each goes through a text once, whatever it holds: what we are sent can be long. */
const patterns: readonly (readonly [RegExp, string])[] = [
  [/\b[aprs]k-[\w-]{8,}/g, '<key>'],
  [/\bBearer\s+[^\s"',;]+/gi, 'Bearer <token>'],
  // These two hold several words, such as `Basic dXNlcjpwYXNz` and `a=1; b=2`.
  [/((?:cookie|authorization)["']?\s*[:=][ \t]*["']?)[^"'\r\n]+/gi, '$1<redacted>'],
  [/((?:token|key|secret|password|passwd)["']?\s*[:=][ \t]*["']?)[^\s"'&,;]+/gi, '$1<redacted>'],
  [/:\/\/[^\s/]+@/g, '://<redacted>@'], // the password of a proxy or a repository
  [/(?<![\w.%+-])[\w.%+-]+@[\w-]+(?:\.[\w-]+)+/g, '<email>'],
  [/[\w-]{32,}/g, '<id>'],
];

function wholeWord(word: string): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}_])${RegExp.escape(word)}(?![\\p{L}\\p{N}_])`, 'gu');
}
