/*
 * Pins how a language is chosen from a preference and the system's locales, and how site addresses
 * gain, lose and reveal one.
 */
import { describe, expect, test } from 'vitest';
import {
  languagePagePath,
  languagePath,
  pageLanguage,
  stripLanguagePrefix,
} from './language-paths.ts';
import { resolveLanguage } from './languages.ts';

// A preference that is no known language, `de` as much as `system`, leaves the choice to the
// locales: `fr-FR` is passed over and `zh-TW` gives `zh`.
test.each([
  ['system', ['fr-FR', 'zh-TW'], 'zh'],
  ['system', 'en_GB', 'en'],
  ['en', ['zh-CN'], 'en'],
  ['system', [], 'en'],
  ['de', ['de'], 'en'],
])('who prefers %s on a system of %j reads %s', (preference, accepted, language) => {
  expect(resolveLanguage(preference, accepted)).toBe(language);
});

describe('the address of a page', () => {
  // Only a whole first segment counts, so `/zhx/a` keeps its head.
  test.each([
    ['/zh', '/'],
    ['/en/a', '/a'],
    ['/zhx/a', '/zhx/a'],
    ['a', 'a'],
  ])('%s without its language is %s', (path, bare) => {
    expect(stripLanguagePrefix(path)).toBe(bare);
  });

  // Refused addresses come back untouched. `/en//x` is among them because without `/en` it would
  // be `//x`, another host.
  test.each([
    ['/', '/', '/zh'],
    ['/zh/projects?x=1#a', '/projects?x=1#a', '/zh/projects?x=1#a'],
    ['//host/x', '//host/x', '//host/x'],
    ['/en//x', '/en//x', '/en//x'],
    ['/\\host', '/\\host', '/\\host'],
    ['/a\n', '/a\n', '/a\n'],
    ['https://a.example/zh', 'https://a.example/zh', 'https://a.example/zh'],
  ])('%s is %s in English and %s in Chinese', (path, en, zh) => {
    for (const write of [languagePath, languagePagePath]) {
      expect([write('en', path), write('zh', path)]).toEqual([en, zh]);
    }
  });

  // Other query items keep their raw spelling, here `%20`. A single correct `lang` stays in place;
  // a wrong or repeated one is replaced at the end.
  test.each([
    ['/r/abc?lang=en&x=%20#a', '/r/abc?x=%20&lang=zh#a'],
    ['/r/abc?lang=zh&x=%20', '/r/abc?lang=zh&x=%20'],
    ['/zh/r/abc?lang=zh&lang=en', '/r/abc?lang=zh'],
    ['/r/abc', '/r/abc?lang=zh'],
    ['/api/state', '/api/state'],
    ['/apis', '/zh/apis'],
    ['/logo.png?v=1', '/logo.png?v=1'],
  ])('%s, a page or a file, is %s in Chinese', (path, zh) => {
    expect(languagePagePath('zh', path)).toBe(zh);
  });

  // The query decides on `/r/` pages alone, hence English for `/projects?lang=zh`.
  test.each([
    ['/r/abc', '?lang=zh', 'zh'],
    ['/zh/projects', '', 'zh'],
    ['/projects', '?lang=zh', 'en'],
    ['/r/abc', '?lang=fr', 'en'],
  ])('%s%s says %s', (path, search, language) => {
    expect(pageLanguage(path, search)).toBe(language);
  });
});
