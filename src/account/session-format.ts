/*
 * Turns the text of the session file into StoredAccounts and back. Reading first brings every
 * known format into one form, then takes the entries under `sites`, then those under `accounts`,
 * and last picks the current account. Entries of unknown sites pass through unparsed, so that
 * writing gives them back. SessionFile compares the text before and after an edit to decide
 * whether to write, so equal accounts must give equal text.
 */
import { failure } from '#base/failure';
import { isObject } from '#base/is-object';
import { isLanguage } from '#rules/languages/languages';
import { type Site, sameSite } from '#rules/sites/sites';
import { sha256 } from '#system/digest';
import { accountKey, findCurrent, type StoredAccount, type StoredAccounts } from './accounts.ts';

const format = 'sylvent.vontrel/3';
/** Held a key that no website takes any more, and no session. */
const retired = 'sylvent.vontrel/1';

/** Understands what every release wrote; `text` is null when there is no file. */
export function parseAccounts(text: string | null, sites: readonly Site[]): StoredAccounts {
  const { current, currentAccount, bySite, byKey } = toCurrentForm(parseFile(text));
  const all: StoredAccounts = {
    current: null,
    accounts: new Map(),
    other: new Map(),
    otherAccounts: new Map(),
  };
  const findSite = (origin: unknown) =>
    sites.find((site) => sameSite(String(origin), site.origin))?.origin;

  // The account that `sites` names for each site, needed below when the file's current key matches
  // no account.
  const active = new Map<string | undefined, StoredAccount>();
  for (const [origin, entry] of Object.entries(bySite)) {
    const site = findSite(origin);
    if (!site) all.other.set(origin, entry);
    const account = site && parseAccount(entry, { site });
    if (!account) continue;
    all.accounts.set(account.id, account);
    active.set(site, account);
  }
  // Read second, so an account already found under `sites` wins over its copy here. For the others
  // the map key becomes the id, even if the entry holds a different one.
  for (const [id, entry] of Object.entries(byKey)) {
    const site = findSite(Object(entry).site);
    if (!site) all.otherAccounts.set(id, entry);
    const account = site && parseAccount(entry, { site, id });
    if (account && !isStored(all, account)) all.accounts.set(id, account);
  }
  // Only null means signed out. A missing `current` still falls through to the first account, if
  // there is one.
  if (current !== null) {
    const [first] = all.accounts.values();
    const named = all.accounts.get(String(currentAccount)) ?? active.get(findSite(current));
    all.current = (named ?? first)?.id ?? null;
  }
  return all;
}

/** The text of the file; null when there is nothing to keep. */
export function formatAccounts(all: StoredAccounts): string | null {
  const { accounts, other, otherAccounts } = all;
  // SessionFile removes the file on null. Entries of unknown sites count as something to keep.
  if (accounts.size + other.size + otherAccounts.size === 0) return null;
  const current = findCurrent(all);
  // Earlier releases read `sites` alone, which holds one account of each site
  const sites = new Map(other);
  for (const { site, ...account } of accounts.values()) {
    // The first account of a site takes the place unless a later one is current: with ann and bob
    // on one site and bob current, bob replaces ann.
    if (!sites.has(site) || account.id === current?.id) sites.set(site, account);
  }
  const file = {
    format,
    current: current?.site ?? null,
    currentAccount: current?.id ?? null,
    sites: Object.fromEntries(sites),
    accounts: Object.fromEntries([...otherAccounts, ...accounts]),
  };
  return `${JSON.stringify(file, null, 2)}\n`;
}

function parseFile(text: string | null): unknown {
  try {
    // A missing file is read like the retired format, as no accounts at all.
    return text === null ? { format: retired } : JSON.parse(text);
  } catch {
    // the parser's own message quotes the text, and with it a session
    throw unreadable('不是有效 JSON。');
  }
}

function toCurrentForm(file: unknown) {
  // Object() lets null or a bare number through as something without these fields, which then ends
  // in the failure below.
  const { format: written, site, sites, accounts = {}, current, currentAccount } = Object(file);
  if (written === format && isObject(sites) && isObject(accounts)) {
    return { current, currentAccount, bySite: sites, byKey: accounts };
  }
  if (written === 'sylvent.vontrel/2' && typeof site === 'string') {
    // The file itself serves as the entry; parseAccount strips the fields that belong to the file.
    return { current: site, bySite: { [site]: file }, byKey: {} };
  }
  if (written === retired) return { bySite: {}, byKey: {} };
  throw failure('E_SERVICE_CONFIG', '网站连接文件无法识别。');
}

/** Null without a usable cookie. Fields that this release does not know stay with the account. */
function parseAccount(
  entry: unknown,
  { site, id }: { site: string; id?: string },
): StoredAccount | null {
  const { format: _, serviceGeneration, displayLanguage, ...stored } = Object(entry);
  const { name, value } = Object(stored.session);
  if (typeof name !== 'string' || typeof value !== 'string' || !value) return null;
  // The order matters: a stored profile replaces the null, while the known site's origin replaces
  // whatever address was stored. An empty generation is derived anew like a missing one, and the
  // same cookie gives the same result at each read.
  const account = {
    account: null,
    ...stored,
    ...(isLanguage(displayLanguage) && { displayLanguage }),
    site,
    sessionGeneration: stored.sessionGeneration || `legacy:${sha256(`${name}\0${value}`)}`,
  };
  // The map key comes first, then the stored id, then a key made from the site and the profile id
  // or generation.
  return { ...account, id: id ?? (stored.id || accountKey(account)) };
}

/**
 * One session under two keys counts as the same account, but only within one site.
 */
function isStored({ accounts }: StoredAccounts, account: StoredAccount): boolean {
  return accounts
    .values()
    .some(
      ({ site, id, sessionGeneration }) =>
        site === account.site &&
        (id === account.id || sessionGeneration === account.sessionGeneration),
    );
}

/**
 * Also wraps failures to read the file; a cause is passed only where it cannot quote the content.
 */
export function unreadable(reason: string, cause?: unknown): Error {
  return failure('E_SERVICE_CONFIG', `网站连接文件无法读取：${reason}`, { cause });
}
