import en from './account-center/en.json' with { type: 'json' };
import zh from './account-center/zh.json' with { type: 'json' };
import type { KeysOf } from './keys-of.ts';
import { mergeMessages } from './merge-messages.ts';

/** The texts of the account centre, apart from the others because few pages need them. */
export const accountCenterCatalogs = { zh, en: mergeMessages(zh, en) };

export type AccountCenterKey = KeysOf<typeof zh>;
