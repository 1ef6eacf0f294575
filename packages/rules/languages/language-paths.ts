import { defaultLanguage, isLanguage, type Language, languages } from './languages.ts';

/** A path of the site without the language at its head; both `/zh/…` and `/en/…` are known. */
export function stripLanguagePrefix(pathname: string): string {
  const [, head, rest] = /^\/([^/]*)(.*)$/s.exec(pathname) ?? [];
  return isLanguage(head) ? rest || '/' : pathname;
}

/** The same place of the site in a language. Whatever is no path of the site stays as it is. */
export function languagePath(locale: unknown, href: string): string;
export function languagePath(locale: unknown, href: unknown): unknown;
export function languagePath(locale: unknown, href: unknown): unknown {
  const parts = splitSitePath(href);
  return parts ? withPrefix(locale, parts.path) + parts.query + parts.fragment : href;
}

/** `languagePath` for pages: files and services have no language, fixed research pages name it in the query. */
export function languagePagePath(locale: unknown, href: string): string;
export function languagePagePath(locale: unknown, href: unknown): unknown;
export function languagePagePath(locale: unknown, href: unknown): unknown {
  const parts = isLanguage(locale) && splitSitePath(href);
  if (!parts || isResourcePath(parts.path)) return href;
  const { path, query, fragment } = parts;
  if (!isFixedPage(path)) return withPrefix(locale, path) + query + fragment;
  const items = query.slice(1).split('&');
  const named = items.filter(isLanguageItem);
  if (named.length === 1 && new URLSearchParams(query).get('lang') === locale) {
    return path + query + fragment;
  }
  const others = items.filter((item) => item && !isLanguageItem(item));
  return `${path}?${[...others, `lang=${locale}`].join('&')}${fragment}`;
}

export function pageLanguage(pathname: string, search = ''): Language {
  const head = pathname.split('/')[1];
  if (isLanguage(head)) return head;
  const named = isFixedPage(pathname) && new URLSearchParams(search).get('lang');
  return isLanguage(named) ? named : defaultLanguage;
}

/** The parts of a path within the site, without its language; null for anything else. */
export function splitSitePath(href: unknown) {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: browsers drop them, and the path means another
  if (typeof href !== 'string' || !/^\/(?!\/)[^\\\x00-\x1f\x7f]*$/.test(href)) return null;
  const [, pathname = '', query = '', fragment = ''] =
    /^([^?#]*)(\?[^#]*)?(#.*)?$/s.exec(href) ?? [];
  const path = stripLanguagePrefix(pathname);
  return path.startsWith('//') ? null : { path, query, fragment }; // `//host` is another website
}

export function isResourcePath(path: string): boolean {
  return /^\/(api|mcp|static)(\/|$)|\.[a-z0-9]+$/i.test(path);
}

/** Research pages whose address is the same in every language. */
export function isFixedPage(path: string): boolean {
  return path.startsWith('/r/');
}

function withPrefix(locale: unknown, path: string): string {
  const prefix = isLanguage(locale) && languages[locale].prefix;
  return prefix ? `/${prefix}${path === '/' ? '' : path}` : path;
}

function isLanguageItem(item: string): boolean {
  return new URLSearchParams(item).has('lang');
}
