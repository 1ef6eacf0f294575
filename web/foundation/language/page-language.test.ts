/*
 * Runs `PageLanguage` in iframes, which are real pages with an address of their own, and checks
 * the language shown, the preference, the address, the history and the storage. A test prepares
 * storage, history state, system languages and any desktop shell before `start`, since these are
 * what the page starts from. With an origin it behaves as a page of that website, where the
 * address carries the language; without one, as a page on this computer.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { CN_SUITE, GLOBAL_SUITE } from '#rules/sites/site-suites';
import type { DesktopLanguage } from '#web/foundation/desktop-bridge.ts';
import { pageSite } from '#web/foundation/page-site.ts';
import { PageLanguage } from './page-language.ts';

const [english, chinese] = [GLOBAL_SUITE.app, CN_SUITE.app];
const preferenceKey = 'sylvent-language';
const accountKey = 'sylvent-account-language';

/** A page of its own, with its own history; all of them share the storage. */
async function open(path: string, state: unknown = null): Promise<Window> {
  const frame = document.createElement('iframe');
  frame.src = path;
  // Listened for before the frame is attached, because attaching it starts the load.
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve));
  document.body.append(frame);
  await loaded;
  const page = frame.contentWindow as Window;
  // Stands for a page that was reloaded: the browser keeps the state of a history entry through a
  // reload.
  page.history.replaceState(state, '');
  setSystem(page, 'en-US');
  return page;
}

function setSystem(page: Window, ...languages: string[]): void {
  // Puts a property on the object itself, in front of the browser's getter. It has to be
  // configurable because `open` defines it first and tests define it again.
  Object.defineProperty(page.navigator, 'languages', { value: languages, configurable: true });
}

async function goBack(page: Window): Promise<void> {
  // `back()` returns before the move is made; `popstate` tells that the page has arrived.
  const arrived = new Promise((resolve) => page.addEventListener('popstate', resolve));
  page.history.back();
  await arrived;
}

/**
 * The origin merely selects the website's rules. The frame keeps the address of the test server,
 * so one server can stand for both websites.
 */
const start = (page: Window, origin?: string) =>
  new PageLanguage(page, origin ? pageSite(origin) : undefined).start();
const pathOf = ({ location }: Window) => location.pathname + location.search + location.hash;

afterEach(() => {
  // The storage is shared by the whole origin, so a choice left in it would decide the next test.
  localStorage.clear();
  document.body.replaceChildren();
});

describe('who opens a page of the website', () => {
  // After the name come the website, the path opened, the stored preference, the history state and
  // the system's languages, then the language, preference and address expected. A stored `en`
  // gives way to `/zh/a`, while a stored `system` stays the preference; with `system` noted in the
  // history as well, the address moves to the system's language.
  test.each<[string, string, string, string | null, unknown, string[], [string, string, string]]>([
    ['reads what the address says', english, '/zh/a', 'en', null, ['en'], ['zh', 'zh', '/zh/a']],
    ['reads English without a prefix', english, '/a', null, null, ['zh'], ['en', 'en', '/a']],
    ['reads Chinese in China', chinese, '/a', 'en', null, ['en'], ['zh', 'zh', '/a']],
    ['reads English in China', chinese, '/en', null, null, ['zh'], ['en', 'en', '/en']],
    ['reads a study', chinese, '/r/a?lang=en', null, null, ['zh'], ['en', 'en', '/r/a?lang=en']],
    [
      'follows the system',
      english,
      '/zh',
      'system',
      null,
      ['fr', 'zh-TW'],
      ['zh', 'system', '/zh'],
    ],
    [
      'follows a system that has changed since',
      english,
      '/zh/a?x=1#b',
      'system',
      { sylventLanguage: 'system' },
      ['de', 'en-GB'],
      ['en', 'system', '/a?x=1#b'],
    ],
    [
      'keeps the language of the account through a reload',
      english,
      '/zh/a',
      'en',
      { sylventLanguage: 'system', sylventAccountLanguage: true },
      ['en'],
      ['zh', 'en', '/zh/a'],
    ],
  ])('%s', async (_, origin, path, stored, state, system, [shown, preference, address]) => {
    // Null means that nothing was stored; `setItem` would turn it into the word `null`.
    if (stored) localStorage.setItem(preferenceKey, stored);
    const page = await open(path, state);
    setSystem(page, ...system);
    const language = start(page, origin);
    expect([language.language, language.preference, pathOf(page)]).toEqual([
      shown,
      preference,
      address,
    ]);
    expect(page.document.documentElement.lang).toBe(shown === 'zh' ? 'zh-CN' : 'en');
    // Opening an address is not a choice, so the stored preference stays as it was, or absent.
    expect(localStorage.getItem(preferenceKey)).toBe(stored);
  });
});

describe('on the website', () => {
  test('a choice is kept and moves the address, beside what others noted in the history', async () => {
    const page = await open('/a?x=1#b', { scroll: 7 });
    const language = start(page, english);
    const { length } = page.history;
    language.setPreference('zh');
    expect(pathOf(page)).toBe('/zh/a?x=1#b');
    // The entry was replaced and not added, so going back does not lead through the change of
    // language.
    expect(page.history.length).toBe(length);
    expect(page.history.state).toEqual({
      scroll: 7,
      sylventLanguage: 'zh',
      sylventAccountLanguage: false,
    });
    expect(localStorage.getItem(preferenceKey)).toBe('zh');
  });

  test('going back to a page in the other language shows that language', async () => {
    const page = await open('/zh/a');
    const language = start(page, english);
    // A second entry above `/zh/a`. The choice that follows rewrites this one, and the entry below
    // keeps its Chinese address.
    page.history.pushState(null, '', '/b');
    language.setPreference('en');
    await goBack(page);
    expect([language.language, pathOf(page), page.history.state]).toEqual(['zh', '/zh/a', null]);
    expect(localStorage.getItem(preferenceKey)).toBe('en');
  });

  test('going back keeps the language of the account', async () => {
    const page = await open('/zh/a');
    const language = start(page, english);
    page.history.pushState(null, '', '/b');
    language.setAccount('en');
    await goBack(page);
    // Unlike a choice of one's own in the test before, the account's language wins over the older
    // entry, whose address turns from `/zh/a` into `/a`.
    expect([language.language, pathOf(page)]).toEqual(['en', '/a']);
    expect(localStorage.getItem(accountKey)).toBeNull();
  });

  test('an account that signed out before a reload no longer speaks for the address', async () => {
    localStorage.setItem(preferenceKey, 'en');
    const page = await open('/zh', { sylventLanguage: 'en', sylventAccountLanguage: true });
    const language = start(page, english);
    // With no account, the stored `en` counts again and the address loses its `/zh`.
    language.setAccount(null);
    expect([language.language, pathOf(page)]).toEqual(['en', '/']);
  });

  test('a path that looks like another website is no way out', async () => {
    const page = await open('/a');
    // Given with its origin, because a path with two leading slashes would be read as another
    // host, which `replaceState` refuses.
    page.history.replaceState(null, '', `${page.location.origin}//example.org/a`);
    start(page, english).setPreference('zh');
    expect(pathOf(page)).toBe('//example.org/a');
  });
});

describe('on this computer', () => {
  test('the choice made in another page is taken over, and not written again', async () => {
    const page = await open('/');
    const language = start(page);
    const heard = vi.fn();
    language.subscribe(heard);
    // The browser sends a `storage` event to the other pages of an origin, not to the one that
    // writes, so this reaches the frame.
    localStorage.setItem(preferenceKey, 'zh');
    await vi.waitFor(() => expect(language.language).toBe('zh'));
    localStorage.setItem(accountKey, 'en');
    await vi.waitFor(() => expect(language.language).toBe('en'));
    localStorage.clear();
    localStorage.setItem(preferenceKey, 'fr');
    localStorage.setItem(accountKey, 'fr');
    // The account's `en` is gone, and `fr` is no language, so the earlier `zh` shows again
    // although the system says English.
    await vi.waitFor(() => expect(language.language).toBe('zh'));
    // Once for each change: to `zh`, to `en`, and back to `zh`.
    expect(heard).toHaveBeenCalledTimes(3);
    expect(localStorage.getItem(accountKey)).toBe('fr');
    expect(pathOf(page)).toBe('/');
  });

  test('a page without a choice follows the system, in English if it must', async () => {
    const page = await open('/zh');
    setSystem(page, 'fr', 'de');
    const language = start(page);
    expect(language.language).toBe('en');
    setSystem(page, 'fr', 'zh-TW');
    // Redefining the property raises no event, so the browser's own is sent by hand.
    page.dispatchEvent(new Event('languagechange'));
    expect(language.language).toBe('zh');
  });

  test('a window of the desktop follows the shell, not other pages, and tells it', async () => {
    const shell: DesktopLanguage = {
      preference: 'system',
      locale: 'en',
      deviceLocale: 'zh',
      accountLocale: 'en',
    };
    const setLanguage = vi.fn();
    const page = await open('/');
    Object.assign(page, { sylventDesktop: { getLanguage: () => shell, setLanguage } });
    const language = start(page);
    const heard = vi.fn();
    language.subscribe(heard);

    language.setPreference('zh');
    // The account's `en` goes before the choice, which is stored and announced but not yet seen.
    expect(language.language).toBe('en');
    expect(heard).toHaveBeenCalledTimes(1);
    expect(localStorage.getItem(preferenceKey)).toBe('zh');
    expect(localStorage.getItem(accountKey)).toBe('en');
    // `none` is no language and so means no account language, which lets the chosen `zh` through.
    language.setAccount('none');
    expect(language.language).toBe('zh');
    expect(localStorage.getItem(accountKey)).toBeNull();
    // The first call comes from the start, the others from the two changes, even where the
    // language shown stayed `en`.
    expect(setLanguage.mock.calls).toEqual([
      ['en', 'system', 'en', 'en'],
      ['en', 'zh', 'zh', 'en'],
      ['zh', 'zh', 'zh', null],
    ]);

    // Nothing is meant to change, so there is nothing to poll for; the test waits until the event
    // has reached the frame.
    const told = new Promise((resolve) => page.addEventListener('storage', resolve));
    localStorage.setItem(preferenceKey, 'en');
    await told;
    expect(language.language).toBe('zh');
  });

  test.each([
    ['fails', vi.fn().mockThrow(new Error('The shell has gone'))],
    ['answers too late', vi.fn().mockResolvedValue({ deviceLocale: 'en', accountLocale: null })],
  ])('a desktop shell that %s leaves the page with its own choice', async (_, answer) => {
    localStorage.setItem(preferenceKey, 'en');
    localStorage.setItem(accountKey, 'zh');
    const page = await open('/');
    Object.assign(page, { sylventDesktop: { getLanguage: answer, setLanguage: answer } });
    const language = start(page);
    expect([language.preference, language.account, language.language]).toEqual(['en', 'zh', 'zh']);
    expect(localStorage.getItem(accountKey)).toBe('zh');
  });

  test('what is no language changes nothing', async () => {
    localStorage.setItem(preferenceKey, 'fr');
    const language = start(await open('/'));
    language.setPreference('fr');
    expect([language.preference, language.language]).toEqual(['system', 'en']);
  });

  test('a browser that may keep nothing shows the page all the same', async () => {
    const page = await open('/');
    // The getter itself throws, so even reaching for the storage fails, before any item is read.
    Object.defineProperty(page, 'localStorage', {
      get: () => {
        throw new DOMException('Access is denied', 'SecurityError');
      },
    });
    const language = start(page);
    language.setPreference('zh');
    expect(language.language).toBe('zh');
  });
});
