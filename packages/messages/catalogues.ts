import en from './en.json' with { type: 'json' };
import type { KeysOf } from './keys-of.ts';
import { type Messages, mergeMessages } from './merge-messages.ts';
import zh from './zh.json' with { type: 'json' };

/** Every text a person reads, by language. Chinese is the source. */
export const catalogs = { zh, en };

/** What each language shows: where it has no text of its own, the Chinese one. */
export const resolvedCatalogs = { zh, en: mergeMessages(zh, en) };

/** `ui.loading`, `desktop.startupStage.listen`: the type checker knows which texts there are. */
export type MessageKey = KeysOf<typeof zh>;

/** The text of a key, or undefined when the catalogue has none. */
export function findMessage(catalogue: Messages, key: string): string | undefined {
  let found: string | Messages | undefined = catalogue;
  for (const name of key.split('.')) {
    found = typeof found === 'object' && Object.hasOwn(found, name) ? found[name] : undefined;
  }
  return typeof found === 'string' ? found : undefined;
}
