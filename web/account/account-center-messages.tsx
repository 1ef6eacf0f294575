import type { ReactNode } from 'react';
import { accountCenterCatalogs } from '#messages/account-center';
import { currentLocale, resolvedCatalogs } from '#web/foundation/language.ts';
import { MessagesContext, useLocale } from '#web/foundation/locale-provider.tsx';

/** The account centre's own texts in the language of the page. */
export function accountCenterMessages() {
  return accountCenterCatalogs[currentLocale()];
}

/** Its views find the account centre's texts beside those of every page. */
export function AccountCenterIntlProvider({ children }: { children: ReactNode }) {
  return <MessagesContext value={viewCatalogs[useLocale()]}>{children}</MessagesContext>;
}

const viewCatalogs = {
  zh: { ...resolvedCatalogs.zh, ...accountCenterCatalogs.zh },
  en: { ...resolvedCatalogs.en, ...accountCenterCatalogs.en },
};
