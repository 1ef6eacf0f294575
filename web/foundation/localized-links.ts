import type { Language } from '#rules/languages/languages';
import {
  CN_SUITE,
  isChinaHostname,
  isSylventHostname,
  parseWebAddress,
  rewritePlatformOrigin,
  siteLocalePath,
} from '#rules/sites/site-suites';
import { currentLocale } from './language.ts';
import { type PageSite, pageSite } from './page-site.ts';

/** A path of the website in the language of this page. */
export function localizedPath(path: string): string {
  return siteLocalePath(currentLocale(), path, pageSite());
}

/** A link in the language of this page; `origin` is the website of the account, if not this one. */
export function localizeHref(href: string, origin?: string): string {
  return localizeLink(href, { origin, language: currentLocale(), page: pageSite() });
}

export function localizeLink(
  href: string,
  { origin, language, page }: { origin?: string; language: Language; page: PageSite },
): string {
  if (href.startsWith('/')) return siteLocalePath(language, href, page);
  const url = parseWebAddress(href);
  if (!url) return href;
  const path = url.pathname + url.search + url.hash;
  if (isSylventHostname(url.hostname)) {
    const context = origin ?? (page.isHosted ? page.origin : null);
    const target = rewritePlatformOrigin(url, context) ?? url.origin;
    const spoken = target === CN_SUITE.main ? 'zh' : language;
    return target + siteLocalePath(spoken, path, { china: isChinaHostname(target) });
  }
  const isOwn = url.origin === origin || url.origin === page.origin;
  return isOwn ? url.origin + siteLocalePath(language, path, page) : href;
}
