import type { StoredAccount } from '#account/accounts';

/** Names whose tabs the browser of a project shows: each account has its own. */
export function browserScope(account: Pick<StoredAccount, 'site' | 'id'> | null): string {
  return account ? `${account.site}:${account.id}` : 'anonymous';
}
