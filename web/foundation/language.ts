import type { MessageKey } from '#messages/catalogues';
import type { MessageValues } from '#messages/format-message';
import { type Language, type LanguagePreference, sourceLanguage } from '#rules/languages/languages';
import { translator } from '#rules/languages/translator';
import { PageLanguage } from './language/page-language.ts';

export { resolvedCatalogs } from '#messages/catalogues';
export { mergeMessages } from '#messages/merge-messages';
export { translator };

let running: PageLanguage | undefined;

/** Whoever asks for the language first starts it as well. Outside a browser there is none. */
function started(): PageLanguage | undefined {
  running ??= globalThis.window && new PageLanguage(window).start();
  return running;
}

export function initLanguageRuntime(): void {
  started();
}

/** The language that this page shows. */
export function currentLocale(): Language {
  return started()?.language ?? sourceLanguage;
}

export function languagePreference(): LanguagePreference {
  return started()?.preference ?? 'system';
}

export function accountLanguage(): Language | null {
  return started()?.account ?? null;
}

/** `persist` keeps the choice for the next page, `route` writes it into a website's address. */
export function setLanguagePreference(
  preference: unknown,
  options?: { persist?: boolean; route?: boolean },
): void {
  started()?.setPreference(preference, options);
}

/** Anything but `en` and `zh` means none. */
export function setAccountLanguage(language: unknown, options?: { persist?: boolean }): void {
  started()?.setAccount(language, options);
}

export function subscribeLanguage(listener: () => void): () => void {
  return started()?.subscribe(listener) ?? (() => {});
}

/** Tells the document and the desktop shell once more. */
export function applyLanguage(): void {
  started()?.apply();
}

/** For texts outside views; a view takes `useTranslator`, and is drawn anew in another language. */
export function translate(
  key: MessageKey,
  values?: MessageValues,
  { language = currentLocale() }: { language?: Language } = {},
): string {
  return translator(language)(key, values);
}
