/*
 * Binds the lookup of messages to one scope, so that under `settings.sessions` a view asks for
 * `deviceCount` alone. The plain call gives a string and `rich` gives React nodes, both from the
 * same lookup in the messages of the context.
 */
import { type ReactNode, useContext, useMemo } from 'react';
import type { AccountCenterKey } from '#messages/account-center';
import { findMessage, type MessageKey } from '#messages/catalogues';
import { formatMessage, type MessageValues } from '#messages/format-message';
import { MessagesContext } from '#web/foundation/locale-provider.tsx';
import { formatRichMessage, type RichParts } from './rich-message.tsx';

export interface ScopedTranslate<Key> {
  (key: Key, values?: MessageValues): string;
  /** For texts in which some words are links or stand out. */
  rich(key: Key, parts: RichParts): ReactNode;
}

/**
 * Works through the union key by key: a key outside the scope becomes `never` and so drops out.
 */
type KeyWithin<
  Scope extends string,
  Key = AccountCenterKey | MessageKey,
> = Key extends `${Scope}.${infer Rest}` ? Rest : never;

/** The texts under `settings.apiKey`, `notifications` … for views in `AccountCenterIntlProvider`. */
export function useScopedTranslator<Scope extends string>(
  scope: Scope,
): ScopedTranslate<KeyWithin<Scope>> {
  const messages = useContext(MessagesContext);
  return useMemo(() => {
    // Where no message is found, the full key is shown in its place.
    const find = (name: string) => findMessage(messages, `${scope}.${name}`) ?? `${scope}.${name}`;
    return Object.assign(
      (key: string, values?: MessageValues) => formatMessage(find(key), values),
      { rich: (key: string, parts: RichParts) => formatRichMessage(find(key), parts) },
    );
  }, [messages, scope]);
}
