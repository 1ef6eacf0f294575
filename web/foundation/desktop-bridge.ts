import { isLanguage, type Language, type LanguagePreference } from '#rules/languages/languages';

declare global {
  interface Window {
    /** Only the pages in a window of the desktop shell have it. */
    readonly sylventDesktop?: DesktopBridge;
  }
}

export interface DesktopBridge {
  /** Null for a page that is not the workbench. */
  getLanguage?(): DesktopLanguage | null;
  setLanguage?(
    language: Language,
    preference: LanguagePreference,
    device: Language,
    account: Language | null,
  ): void;
}

export interface DesktopLanguage {
  readonly preference: LanguagePreference;
  /** Of the shell's own menus. */
  readonly locale: Language;
  /** What the preference means on this computer. */
  readonly deviceLocale: Language;
  readonly accountLocale: Language | null;
}

/** What the shell says about the language; null where there is none, or where it does not answer. */
export function readDesktopLanguage(page: Window): DesktopLanguage | null {
  try {
    const said = page.sylventDesktop?.getLanguage?.();
    return said && isLanguage(said.deviceLocale) ? said : null;
  } catch {
    return null; // the page finds its language without it
  }
}
