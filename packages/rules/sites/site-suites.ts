import {
  isFixedPage,
  isResourcePath,
  languagePagePath,
  pageLanguage,
  splitSitePath,
  stripLanguagePrefix,
} from '#rules/languages/language-paths';
import type { Language } from '#rules/languages/languages';
import { cnIdentity, cnOrigin, globalOrigin, serviceIdentity } from './sites.ts';

/** The two origins of a website: `main` informs, `app` is the hosted workbench. */
export interface SiteSuite {
  readonly id: 'global' | 'cn';
  readonly main: string;
  readonly app: string;
}

export const GLOBAL_SUITE: SiteSuite = Object.freeze({
  id: 'global',
  main: serviceIdentity,
  app: globalOrigin,
});
export const CN_SUITE: SiteSuite = Object.freeze({ id: 'cn', main: cnIdentity, app: cnOrigin });

/** The website that a host name or an address belongs to. */
export function suiteForContext(context: unknown): SiteSuite | null {
  if (isChinaHostname(context)) return CN_SUITE;
  return isGlobalHostname(context) ? GLOBAL_SUITE : null;
}

export function originsForHostname(hostname: unknown): SiteSuite {
  return suiteForContext(hostname) ?? GLOBAL_SUITE;
}

export function isSylventHostname(hostname: unknown): boolean {
  return suiteForContext(hostname) !== null;
}

export function isChinaHostname(hostname: unknown): boolean {
  return isWithin(cleanHostname(hostname), CN_SUITE);
}

export function isGlobalHostname(hostname: unknown): boolean {
  return isWithin(cleanHostname(hostname), GLOBAL_SUITE);
}

export function isChinaSiteUrl(address: string): boolean {
  return isChinaHostname(URL.parse(address)?.hostname);
}

/** Whether a page comes from a project host. Pages of `name.localhost` are a website being tried. */
export function isProjectHostname(hostname: unknown): boolean {
  return ['127.0.0.1', 'localhost', '[::1]'].includes(cleanHostname(hostname));
}

/** Whether a name never leaves this computer. */
export function isLoopbackHostname(hostname: unknown): boolean {
  return isProjectHostname(hostname) || cleanHostname(hostname).endsWith('.localhost');
}

/** The host name in a name, a name with a port, or an address; empty when there is none. */
export function cleanHostname(value: unknown): string {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (text.includes('://')) return URL.parse(text)?.hostname ?? '';
  return text.startsWith('[') ? text.replace(/\]:\d+$/, ']') : text.replace(/:.*$/s, '');
}

function isWithin(hostname: string, { main }: SiteSuite): boolean {
  return `.${hostname}`.endsWith(`.${new URL(main).hostname}`);
}

/** Where a link to one of the websites leads for somebody who is on the website of `context`. */
export function rewritePlatformOrigin(url: URL | null, context: unknown): string | null {
  const target = url && officialHosts.get(url.hostname);
  if (!target) return null;
  return suiteForContext(context)?.[target] ?? url.origin;
}

const officialHosts = new Map(
  [GLOBAL_SUITE, CN_SUITE].flatMap(({ main, app }) => {
    const { hostname } = new URL(main);
    return [
      [hostname, 'main'],
      [`www.${hostname}`, 'main'],
      [new URL(app).hostname, 'app'],
    ] as const;
  }),
);

export function rewritePlatformUrl(address: string, context: unknown): string {
  const url = parseWebAddress(address);
  const origin = rewritePlatformOrigin(url, context);
  if (!url || !origin) return address;
  const path = isChinaHostname(origin) ? url.pathname.replace(/^\/zh(?=\/|$)/, '') : url.pathname;
  return origin + (path || '/') + url.search + url.hash;
}

/** An http or https address that carries no user name and no password. */
export function parseWebAddress(address: string): URL | null {
  const url = URL.parse(address);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null;
}

/** `languagePagePath` for both websites: the Chinese one speaks Chinese where a path names nothing. */
export function siteLocalePath(
  language: Language,
  href: string,
  { china = false }: { china?: boolean } = {},
): string {
  const parts = china ? splitSitePath(href) : null;
  if (!parts || isFixedPage(parts.path) || isResourcePath(parts.path)) {
    return languagePagePath(language, href);
  }
  const { path, query, fragment } = parts;
  return (language === 'zh' ? path : `/en${path === '/' ? '' : path}`) + query + fragment;
}

/** The language that a page's address stands for. */
export function siteLanguage(
  { pathname, search }: { pathname: string; search: string },
  { china = false }: { china?: boolean } = {},
): Language {
  if (!china) return pageLanguage(pathname, search);
  const isEnglish = isFixedPage(pathname)
    ? new URLSearchParams(search).get('lang') === 'en'
    : /^\/en(\/|$)/.test(pathname);
  return isEnglish ? 'en' : 'zh';
}

/** The same place on the other website, which chooses the language itself. */
export function crossSiteSwitchHref({
  targetSite = 'cn',
  host = 'main',
  path = '/',
  suffix = '',
}: {
  targetSite?: SiteSuite['id'];
  host?: 'main' | 'app';
  path?: string;
  suffix?: string;
} = {}): string {
  const suite = targetSite === 'cn' ? CN_SUITE : GLOBAL_SUITE;
  const [, pathname, ownSuffix = ''] = /^\/?([^?#]*)(.*)$/s.exec(path) ?? [];
  return suite[host] + stripLanguagePrefix(`/${pathname}`) + stripLocaleQuery(suffix || ownSuffix);
}

/** A query and fragment without `hl`, which would ask the other website for a language. */
export function stripLocaleQuery(suffix: string): string {
  const parts = /^(\?[^#]*)?(#.*)?$/s.exec(suffix);
  if (!parts) throw new TypeError(`Neither a query nor a fragment: ${suffix}`);
  const [, query, fragment = ''] = parts;
  const items = new URLSearchParams(query);
  items.delete('hl');
  return (items.size > 0 ? `?${items}` : '') + fragment;
}
