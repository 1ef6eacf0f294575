import {
  isLanguage,
  type Language,
  type LanguagePreference,
  languagePreferences,
  languages,
  resolveLanguage,
  sourceLanguage,
} from '#rules/languages/languages';
import { siteLanguage, siteLocalePath } from '#rules/sites/site-suites';
import { readDesktopLanguage } from '#web/foundation/desktop-bridge.ts';
import { type PageSite, pageSite } from '#web/foundation/page-site.ts';
import { readStored, writeStored } from '#web/foundation/page-storage.ts';

const preferenceKey = 'sylvent-language';
const accountKey = 'sylvent-account-language';

/**
 * The language of one page. On a website it follows the address and the address follows it; a page
 * of a project host follows the desktop shell, or the other pages of its browser.
 */
export class PageLanguage {
  preference: LanguagePreference = 'system';
  /** The display language of the signed-in account; it goes before the preference. */
  account: Language | null = null;
  /** What the page shows. */
  language: Language = sourceLanguage;
  readonly #listeners = new Set<() => void>();
  readonly #page: Window;
  readonly #site: PageSite;

  constructor(page: Window, site: PageSite = pageSite(page.location.origin)) {
    this.#page = page;
    this.#site = site;
  }

  /** Once for each page: it listens as long as the page lives. */
  start(): this {
    const page = this.#page;
    if (this.#site.isHosted) {
      this.#startFromAddress();
      page.addEventListener('popstate', () => this.#followHistory());
    } else {
      this.#startFromComputer();
      if (!page.sylventDesktop) {
        page.addEventListener('storage', (event) => this.#followStorage(event));
      }
    }
    page.addEventListener('languagechange', () => {
      if (!this.account && this.preference === 'system') this.#refresh();
    });
    this.apply();
    return this;
  }

  setPreference(value: unknown, { persist = true, route = true } = {}): void {
    if (!isPreference(value)) return;
    const isNew = value !== this.preference;
    this.preference = value;
    if (persist) writeStored(preferenceKey, value, this.#page);
    this.#refresh({ route, isNew });
  }

  /** Anything but a language means that the account has none, or that nobody is signed in. */
  setAccount(value: unknown, { persist = true } = {}): void {
    const account = isLanguage(value) ? value : null;
    const { isHosted } = this.#site;
    if (persist && !isHosted) writeStored(accountKey, account, this.#page);
    // After a reload the address may still speak for an account that has signed out since.
    const isClaimed = !account && isHosted && this.#entry.sylventAccountLanguage === true;
    if (account === this.account && !isClaimed) return;
    this.account = account;
    const former = this.preference;
    if (!account && isHosted) this.preference = this.#readPreference() ?? former;
    this.#refresh({ isNew: this.preference !== former });
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Tells the document and the desktop shell. */
  apply(): void {
    const { document, sylventDesktop } = this.#page;
    document.documentElement.lang = languages[this.language].tag;
    const device = this.#resolve(this.preference);
    try {
      sylventDesktop?.setLanguage?.(this.language, this.preference, device, this.account);
    } catch {
      // Its menus keep their language; the page has changed all the same.
    }
  }

  #startFromAddress(): void {
    const stored = this.#readPreference();
    const { sylventLanguage: noted, sylventAccountLanguage } = this.#entry;
    const address = this.#addressLanguage();
    if (sylventAccountLanguage === true && isPreference(noted)) {
      // After a reload nobody is known to be signed in yet; the address keeps the account's language.
      this.preference = stored ?? noted;
      this.language = address;
      return;
    }
    const followsSystem =
      stored === 'system' && (noted === 'system' || this.#resolve('system') === address);
    this.preference = followsSystem ? 'system' : address;
    this.language = this.#resolve(this.preference);
    if (this.language !== address) this.#writeAddress();
  }

  #startFromComputer(): void {
    const page = this.#page;
    const shell = readDesktopLanguage(page);
    const preference = shell ? shell.preference : readStored(preferenceKey, page);
    const account = shell ? shell.accountLocale : readStored(accountKey, page);
    if (isPreference(preference)) this.preference = preference;
    if (isLanguage(account)) this.account = account;
    if (shell) writeStored(accountKey, this.account, page);
    this.language = this.account ?? shell?.deviceLocale ?? this.#resolve(this.preference);
  }

  #followHistory(): void {
    const address = this.#addressLanguage();
    const followsSystem =
      this.#entry.sylventLanguage === 'system' ||
      (this.preference === 'system' && this.#resolve('system') === address);
    if (this.account) this.#refresh();
    else if (followsSystem) this.setPreference('system', { persist: false });
    else this.setPreference(address, { persist: false, route: false });
  }

  #followStorage({ key, newValue }: StorageEvent): void {
    if (key === preferenceKey) this.setPreference(newValue, { persist: false });
    if (key === accountKey) this.setAccount(newValue, { persist: false });
  }

  #refresh({ route = true, isNew = false } = {}): void {
    const former = this.language;
    this.language = this.account ?? this.#resolve(this.preference);
    if (route && this.#site.isHosted) this.#writeAddress();
    this.apply();
    if (!isNew && this.language === former) return;
    for (const listener of this.#listeners) listener();
  }

  #writeAddress(): void {
    const { history, location } = this.#page;
    const state = {
      ...this.#entry,
      sylventLanguage: this.preference,
      sylventAccountLanguage: this.account !== null,
    };
    const path = location.pathname + location.search + location.hash;
    // With the origin: a path such as `//a` alone would mean another website.
    history.replaceState(
      state,
      '',
      location.origin + siteLocalePath(this.language, path, this.#site),
    );
  }

  #addressLanguage(): Language {
    return siteLanguage(this.#page.location, this.#site);
  }

  /** What the history keeps with the address. */
  get #entry(): { readonly [name: string]: unknown } {
    return Object(this.#page.history.state);
  }

  #readPreference(): LanguagePreference | null {
    const stored = readStored(preferenceKey, this.#page);
    return isPreference(stored) ? stored : null;
  }

  #resolve(preference: LanguagePreference): Language {
    return resolveLanguage(preference, this.#page.navigator.languages);
  }
}

function isPreference(value: unknown): value is LanguagePreference {
  return languagePreferences.includes(value as LanguagePreference);
}
