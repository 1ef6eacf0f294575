import { createContext, type ReactNode, useContext, useEffect, useSyncExternalStore } from 'react';
import type { Messages } from '#messages/merge-messages';
import { type Language, type LanguagePreference, sourceLanguage } from '#rules/languages/languages';
import type { Translate } from '#rules/languages/translator';
import {
  applyLanguage,
  currentLocale,
  languagePreference,
  resolvedCatalogs,
  subscribeLanguage,
  translator,
} from './language.ts';

const LocaleContext = createContext<Language>(sourceLanguage);

/** What scoped translators read. A view with texts of its own lays them over these. */
export const MessagesContext = createContext<Messages>(resolvedCatalogs[sourceLanguage]);

/** Draws its views in the language of the page, or in a fixed one. */
export function LocaleProvider({
  language,
  children,
}: {
  language?: Language;
  children: ReactNode;
}) {
  const current = useSyncExternalStore(subscribeLanguage, currentLocale, currentLocale);
  const shown = language ?? current;
  // biome-ignore lint/correctness/useExhaustiveDependencies: said again with each new language
  useEffect(applyLanguage, [shown]);
  return (
    <LocaleContext value={shown}>
      <MessagesContext value={resolvedCatalogs[shown]}>{children}</MessagesContext>
    </LocaleContext>
  );
}

export function useLocale(): Language {
  return useContext(LocaleContext);
}

export function useTranslator(): Translate {
  return translator(useLocale());
}

export function useLanguagePreference(): LanguagePreference {
  return useSyncExternalStore(subscribeLanguage, languagePreference, languagePreference);
}
