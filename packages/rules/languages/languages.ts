export type Language = 'en' | 'zh';
export type LanguagePreference = 'system' | Language;
export type ResearchLanguage = 'auto' | Language;

interface LanguageEntry {
  readonly name: string;
  /** For the `lang` of a document. */
  readonly tag: string;
  readonly openGraph: string;
  /** What stands before the site's paths in this language; nothing for the default language. */
  readonly prefix: string;
}

export const languages: Readonly<Record<Language, LanguageEntry>> = {
  en: { name: 'English', tag: 'en', openGraph: 'en_US', prefix: '' },
  zh: { name: '中文', tag: 'zh-CN', openGraph: 'zh_CN', prefix: 'zh' },
};

export const uiLanguages: readonly Language[] = ['en', 'zh'];
/** Of a page or a preference that names none. */
export const defaultLanguage: Language = 'en';
/** Every text is written in this one first. */
export const sourceLanguage: Language = 'zh';
export const languagePreferences: readonly LanguagePreference[] = ['system', 'en', 'zh'];
export const researchLanguages: readonly ResearchLanguage[] = ['auto', 'en', 'zh'];

export function isLanguage(value: unknown): value is Language {
  return uiLanguages.includes(value as Language);
}

/** The language of a locale such as `zh-CN` or `en_US`. */
export function supportedLanguage(value: unknown): Language | null {
  if (typeof value !== 'string') return null;
  const [head] = value.toLowerCase().split(/[-_]/);
  return isLanguage(head) ? head : null;
}

/** `accepted` are the locales that the system prefers, the best one first. */
export function resolveLanguage(
  preference: unknown,
  accepted: string | readonly string[] = [],
  fallback: unknown = defaultLanguage,
): Language {
  if (isLanguage(preference)) return preference;
  for (const locale of [accepted].flat()) {
    const language = supportedLanguage(locale);
    if (language) return language;
  }
  return isLanguage(fallback) ? fallback : defaultLanguage;
}
