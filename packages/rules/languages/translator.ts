import { findMessage, type MessageKey, resolvedCatalogs } from '#messages/catalogues';
import { formatMessage, type MessageValues } from '#messages/format-message';
import { type Language, sourceLanguage, supportedLanguage } from './languages.ts';

export type Translate = (key: MessageKey, values?: MessageValues) => string;

/** Each request and each view brings its language: there is no current one. */
export function translator(language: unknown = sourceLanguage): Translate {
  return translators[supportedLanguage(language) ?? sourceLanguage];
}

const translators: Readonly<Record<Language, Translate>> = {
  en: createTranslator('en'),
  zh: createTranslator('zh'),
};

/** A key that no catalogue holds shows itself: a text is missing, the page goes on. */
function createTranslator(language: Language): Translate {
  return (key, values) =>
    formatMessage(findMessage(resolvedCatalogs[language], key) ?? key, values);
}
