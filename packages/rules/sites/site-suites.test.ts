/*
 * Checks how host names are recognised, how links move between the two websites and how a path
 * carries its language. Addresses of the websites are built from the suite constants, not spelled
 * out. Most tests are tables in which each row pins one boundary, such as a port, a lookalike host
 * or a missing scheme.
 */
import { describe, expect, test } from 'vitest';
import {
  CN_SUITE,
  cleanHostname,
  crossSiteSwitchHref,
  GLOBAL_SUITE,
  isChinaSiteUrl,
  isLoopbackHostname,
  isProjectHostname,
  parseWebAddress,
  rewritePlatformOrigin,
  rewritePlatformUrl,
  siteLanguage,
  siteLocalePath,
  stripLocaleQuery,
  suiteForContext,
} from './site-suites.ts';

const globalHost = cleanHostname(GLOBAL_SUITE.main);
const chinaHost = cleanHostname(CN_SUITE.main);

// `://` counts as an address because it contains that mark, but it does not parse, so the host is
// empty. In `[::1]:4000` only the port after the bracket goes; cutting at the first colon would
// leave `[`.
test.each([
  ['HTTPS://App.Example.org:8443/x', 'app.example.org'],
  [' Example.org:80 ', 'example.org'],
  ['[::1]:4000', '[::1]'],
  ['[::1]', '[::1]'],
  ['://', ''],
  [' ', ''],
  [undefined, ''],
])('the host of %j is %j', (value, host) => {
  expect(cleanHostname(value)).toBe(host);
});

// Both sides are compared with a dot in front, so a subdomain at any depth matches while `my`
// glued to the name does not.
test.each([
  [globalHost, GLOBAL_SUITE],
  [`https://a.b.${globalHost}:1/x`, GLOBAL_SUITE],
  [`www.${chinaHost}:443`, CN_SUITE],
  [`my${globalHost}`, null],
  [`${globalHost}.example.org`, null],
  ['localhost', null],
  ['', null],
])('%s belongs to its website', (context, suite) => {
  expect(suiteForContext(context)).toBe(suite);
});

test.each([
  ['127.0.0.1:4000', true, true],
  ['[::1]', true, true],
  ['http://localhost:4000', true, true],
  ['site.localhost', false, true],
  ['127.0.0.2', false, false],
])('%s serves a project: %s, is this computer: %s', (host, project, loopback) => {
  expect([isProjectHostname(host), isLoopbackHostname(host)]).toEqual([project, loopback]);
});

// The bare host name has no scheme and does not parse, so it yields false although the name itself
// is Chinese.
test('only an address can be one of the Chinese website', () => {
  expect([CN_SUITE.app, chinaHost, GLOBAL_SUITE.app].map(isChinaSiteUrl)).toEqual([
    true,
    false,
    false,
  ]);
});

describe('a link', () => {
  test.each([
    [`${CN_SUITE.app}/a?x=1#b`, globalHost, `${GLOBAL_SUITE.app}/a?x=1#b`],
    [`https://www.${globalHost}/zh/docs`, CN_SUITE.app, `${CN_SUITE.main}/docs`],
    [`${GLOBAL_SUITE.main}/zh?x=1`, chinaHost, `${CN_SUITE.main}/?x=1`],
    [`${GLOBAL_SUITE.main}/zhx`, chinaHost, `${CN_SUITE.main}/zhx`],
    [`${CN_SUITE.main}/zh/a`, 'localhost', `${CN_SUITE.main}/a`],
    [`${GLOBAL_SUITE.main}/zh/a`, 'localhost', `${GLOBAL_SUITE.main}/zh/a`],
  ])('%s seen on %s leads to %s', (address, context, moved) => {
    expect(rewritePlatformUrl(address, context)).toBe(moved);
  });

  // Unlisted subdomains, user names, other schemes and text that does not parse give no new
  // origin, so the very same text comes back.
  test.each([
    `https://docs.${globalHost}/a`,
    `https://me@${globalHost}/a`,
    `ftp://${globalHost}/a`,
    'https://example.org/zh/a',
    '/zh/a',
    '',
  ])('%j stays where it is', (address) => {
    expect(rewritePlatformUrl(address, chinaHost)).toBe(address);
  });
});

test('only a link without scripts and credentials is followed', () => {
  const followed = [
    'http://a.example',
    'HTTPS://a.example/',
    'javascript:1',
    'https://u:p@a.example',
  ];
  // `href` is the parsed form, hence the added slash and the lower-case scheme.
  expect(followed.map((address) => parseWebAddress(address)?.href)).toEqual([
    'http://a.example/',
    'https://a.example/',
    undefined,
    undefined,
  ]);
  expect(rewritePlatformOrigin(parseWebAddress('javascript:1'), chinaHost)).toBeNull();
});

describe('on the Chinese website', () => {
  // The columns are the path given, its English form and its Chinese form. `/r/abc` keeps its path
  // in both languages and names the language in `lang` instead.
  test.each([
    ['/', '/en', '/'],
    ['/zh/docs?x=1#a', '/en/docs?x=1#a', '/docs?x=1#a'],
    ['/r/abc', '/r/abc?lang=en', '/r/abc?lang=zh'],
  ])('%s is %s in English and %s in Chinese', (path, en, zh) => {
    const paths = [en, zh];
    const languages = ['en', 'zh'] as const;
    expect(languages.map((name) => siteLocalePath(name, path, { china: true }))).toEqual(paths);
    // The way back: each address just made must be read as the language it was made for.
    expect(
      paths.map((name) => siteLanguage(new URL(name, CN_SUITE.main), { china: true })),
    ).toEqual(languages);
  });

  test.each(['/api/state', '/static/a', '/a.pdf', '//host/a', '/zh//host', '/\\host', 'a'])(
    '%s has no language',
    (path) => {
      expect(siteLocalePath('en', path, { china: true })).toBe(path);
    },
  );
});

test('elsewhere the path of Chinese pages names the language', () => {
  expect(siteLocalePath('zh', '/en/docs')).toBe('/zh/docs');
  expect(siteLanguage({ pathname: '/zh/docs', search: '' })).toBe('zh');
  expect(siteLanguage({ pathname: '/docs', search: '' })).toBe('en');
});

// A `suffix` replaces the query of `path`: `?hl=en` wins over `?x=1`, then loses `hl` and leaves
// nothing. The slash put before `.example.org/a` keeps it from becoming part of the host name.
test.each([
  [{}, `${CN_SUITE.main}/`],
  [{ targetSite: 'global', path: '/zh/docs?hl=zh&x=1#top' }, `${GLOBAL_SUITE.main}/docs?x=1#top`],
  [{ host: 'app', path: '/a?x=1', suffix: '?hl=en' }, `${CN_SUITE.app}/a`],
  [{ path: '.example.org/a' }, `${CN_SUITE.main}/.example.org/a`],
  [{ path: '//example.org/a' }, `${CN_SUITE.main}//example.org/a`],
] as const)('the other website for %j is %s', (place, address) => {
  expect(crossSiteSwitchHref(place)).toBe(address);
});

test('what is neither a query nor a fragment is refused', () => {
  expect(() => stripLocaleQuery('hl=zh')).toThrow(TypeError);
});
