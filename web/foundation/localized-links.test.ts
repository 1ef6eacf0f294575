import { expect, test } from 'vitest';
import { CN_SUITE, GLOBAL_SUITE } from '#rules/sites/site-suites';
import { localizeLink } from './localized-links.ts';
import { pageSite } from './page-site.ts';

const [global, china, host] = [GLOBAL_SUITE, CN_SUITE, 'http://127.0.0.1:4000'];

test.each([
  ['a path', '/docs?x=1#a', global.app, undefined, '/zh/docs?x=1#a'],
  ['a path in China', '/zh/docs', china.app, undefined, '/docs'],
  ['a link to the website of this page', `${global.app}/a`, china.app, undefined, `${china.app}/a`],
  ['the website of the account', `${china.main}/a`, host, global.app, `${global.main}/zh/a`],
  ['either website from a project', `${global.app}/a`, host, undefined, `${global.app}/zh/a`],
  [
    'another of our hosts',
    `https://docs.${new URL(global.main).host}/a`,
    china.app,
    undefined,
    `https://docs.${new URL(global.main).host}/zh/a`,
  ],
  ['the page itself', `${host}/a`, host, undefined, `${host}/zh/a`],
  [
    'an own website',
    'https://own.example/a',
    host,
    'https://own.example',
    'https://own.example/zh/a',
  ],
])('%s is written in Chinese', (_, href, page, origin, written) => {
  expect(localizeLink(href, { origin, language: 'zh', page: pageSite(page) })).toBe(written);
});

test('the main website of China is always read in Chinese, its workbench is not', () => {
  const place = { language: 'en', page: pageSite(china.app) } as const;
  expect(localizeLink(`${global.main}/en/a`, place)).toBe(`${china.main}/a`);
  expect(localizeLink(`${global.app}/a`, place)).toBe(`${china.app}/en/a`);
});

test.each([
  '',
  '//example.org/a',
  'mailto:a@b.example',
  'https://me:pass@example.org/',
  'a/b',
  'https://example.org/zh/a',
])('%j stays as it is', (href) => {
  expect(localizeLink(href, { language: 'zh', page: pageSite(global.app) })).toBe(href);
});
