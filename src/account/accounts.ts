import { randomUUID } from 'node:crypto';
import { failure } from '#base/failure';
import type { Language } from '#rules/languages/languages';
import { sameSite } from '#rules/sites/sites';
import type { ServiceContext } from './service-context.ts';

/** One signed-in account. The `session` goes to its own website and is shown nowhere. */
export interface StoredAccount {
  /** Given once and kept for life, whatever becomes known of the account later. */
  readonly id: string;
  readonly site: string;
  readonly session: { readonly name: string; readonly value: string };
  /** Stands for the session wherever its cookie must not be seen. */
  readonly sessionGeneration: string;
  readonly account: AccountProfile | null;
  readonly connectedAt: string;
  readonly expiresAt: string | null;
  readonly binding?: KeyBinding;
  readonly displayLanguage?: Language;
}

export interface AccountProfile {
  /** Missing while the website has not told it. */
  readonly id?: string;
  readonly name: string;
  readonly slug: string | null;
  readonly role: 'admin' | null;
  readonly image: string | null;
}

/** Whether the website knows the key that signs the releases of an account. */
export interface KeyBinding {
  readonly state: 'bound' | 'pending';
  readonly fingerprint?: string;
  readonly code?: string;
  readonly message?: string;
  readonly at: string;
}

export interface StoredAccounts {
  /** The key of the current account; null when nobody is signed in. */
  current: string | null;
  readonly accounts: Map<string, StoredAccount>;
  /** What is kept for sites that this process does not know, by site and by account. */
  readonly other: Map<string, unknown>;
  readonly otherAccounts: Map<string, unknown>;
}

type Given = 'id' | 'site' | 'sessionGeneration';

/** A sign-in, or an account with news. */
export type AccountRecord = Omit<StoredAccount, Given> & Partial<Pick<StoredAccount, Given>>;

export interface SaveOptions {
  /** The session that the record takes the place of; null when there must be none. */
  readonly expectedSession?: string | null;
  readonly current?: boolean;
  /** Beside all other accounts, in the place of none. */
  readonly add?: boolean;
}

export function findCurrent({ accounts, current }: StoredAccounts): StoredAccount | null {
  return (current !== null && accounts.get(current)) || null;
}

type Scope = Pick<ServiceContext, 'origin' | 'accountId' | 'expectedSession'>;

/** The account that acts in a context. */
export function resolveAccountEntry(all: StoredAccounts, context: Scope): StoredAccount | null {
  const onSite = listAccounts(all, context.origin);
  return (
    onSite.find(({ id }) => id === context.accountId) ??
    onSite.find(({ sessionGeneration }) => sessionGeneration === context.expectedSession) ??
    onSite.find(({ id }) => id === all.current) ??
    onSite[0] ??
    null
  );
}

export function storeAccount(
  all: StoredAccounts,
  record: AccountRecord,
  { context, expectedSession, current, add }: SaveOptions & { readonly context: Scope },
): StoredAccount {
  const site = context.origin;
  const onSite = listAccounts(all, site);
  const acting = add ? null : resolveAccountEntry(all, context);
  const expected = onSite.find(({ sessionGeneration }) => sessionGeneration === expectedSession);
  const isUnchanged =
    expectedSession === null ? !acting : expectedSession === undefined || expected;
  if (!isUnchanged || !sameSite(record.site ?? site, site)) throw accountChanged();

  const replaced = add ? null : (expected ?? onSite.find(({ id }) => id === record.id) ?? acting);
  const { sessionGeneration = randomUUID() } = record;
  const id = replaced?.id ?? accountKey({ ...record, site, sessionGeneration });
  // The website may have renewed the cookie since the record was read
  const { session, expiresAt } =
    replaced?.sessionGeneration === sessionGeneration ? replaced : record;
  const account = { ...record, id, site, sessionGeneration, session, expiresAt };
  const person = account.account?.id;
  const twins = onSite.filter((known) => person && known.id !== id && known.account?.id === person);
  for (const twin of twins) all.accounts.delete(twin.id);
  all.accounts.set(id, account);
  // Late news of an account must not sign somebody in again who has chosen a site without one
  const isFirst = all.current === null && !replaced;
  if (current || isFirst || twins.some((twin) => twin.id === all.current)) all.current = id;
  return account;
}

export function removeAccount(all: StoredAccounts, id: string): void {
  all.accounts.delete(id);
  if (all.current === id) all.current = all.accounts.keys().next().value ?? null;
}

export function listAccounts({ accounts }: StoredAccounts, site: string): StoredAccount[] {
  return [...accounts.values()].filter((account) => account.site === site);
}

/** The cookie's value may have been renewed meanwhile. */
export function isSameSession(a: StoredAccount, b: StoredAccount): boolean {
  return a.sessionGeneration === b.sessionGeneration && a.session.name === b.session.name;
}

export function accountKey({
  site,
  account,
  sessionGeneration,
}: Pick<StoredAccount, 'site' | 'account' | 'sessionGeneration'>): string {
  return `${site}#${account?.id ?? sessionGeneration}`;
}

/** The generation as pages may see it: older releases made theirs from the cookie. */
export function publicGeneration(account: StoredAccount | null): string | null {
  return account && uuid.test(account.sessionGeneration) ? account.sessionGeneration : null;
}

const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export function accountChanged(): Error {
  return failure('E_ACCOUNT_CHANGED', '账号已变化，旧操作已取消，请重试。', { status: 409 });
}
