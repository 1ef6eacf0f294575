import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import { failure } from '#base/failure';
import { Listeners } from '#base/listeners';
import { type Environment, userSettingsPath } from '#config/user-paths';
import { isLanguage } from '#rules/languages/languages';
import { knownSites, type Site, sameSite } from '#rules/sites/sites';
import {
  type AccountProfile,
  type AccountRecord,
  accountChanged,
  findCurrent,
  isSameSession,
  listAccounts,
  publicGeneration,
  removeAccount,
  resolveAccountEntry,
  type SaveOptions,
  type StoredAccount,
  type StoredAccounts,
  storeAccount,
} from './accounts.ts';
import { PreferredSite } from './preferred-site.ts';
import { assertService, type ServiceContext, ServiceContexts } from './service-context.ts';
import { SessionFile } from './session-file.ts';

/** An account as pages may see it. */
export interface SavedAccount {
  readonly id: string;
  readonly site: string;
  readonly siteId: Site['id'] | null;
  readonly current: boolean;
  readonly sessionGeneration: string | null;
  readonly account: AccountProfile | null;
}

/** The accounts that are signed in on this computer, and which of them acts. */
export class SessionStore {
  readonly contexts: ServiceContexts;
  readonly #file: SessionFile;
  readonly #preferred: PreferredSite;
  readonly #cancelLogin: () => void;
  readonly #listeners = new Listeners();

  /** `cancelLogin` voids the sign-ins under way: they were begun for another account or site. */
  constructor({
    environment = process.env,
    cancelLogin = () => {},
  }: { environment?: Environment; cancelLogin?: () => void } = {}) {
    const file =
      environment.SYLVENT_VONTREL || join(dirname(userSettingsPath(environment)), 'vontrel.json');
    this.contexts = new ServiceContexts(knownSites(environment));
    this.#file = new SessionFile(file, this.contexts);
    this.#preferred = new PreferredSite(environment);
    this.#cancelLogin = cancelLogin;
  }

  get file(): string {
    return this.#file.path;
  }

  /** Where somebody signs in who has no account here. */
  get entry(): Site {
    const { sites } = this.contexts;
    const open = sites.filter(({ account }) => account);
    return open.find(({ id }) => id === this.#preferred.id) ?? open[0] ?? (sites[0] as Site);
  }

  /** The site of the current account. */
  get site(): string {
    return this.#file.current?.site ?? this.entry.origin;
  }

  get identity(): string {
    return this.contexts.siteOf(this.site)?.identity ?? this.site;
  }

  /** Where the site of a stored address answers today; an unknown address stays as it is. */
  resolveSite(origin: string = this.site): string {
    return this.contexts.sites.find((site) => sameSite(origin, site.origin))?.origin ?? origin;
  }

  /** For whom the running request acts; outside of requests, the current account. */
  async serviceContext(): Promise<ServiceContext> {
    return assertService(this.contexts.running ?? (await this.#currentContext()));
  }

  /** All that `operation` starts acts for the account that is current now. */
  async withServiceContext<Result>(
    operation: () => Promise<Result>,
    expectedSession?: string,
  ): Promise<Result> {
    return this.contexts.run(await this.#currentContext(expectedSession), operation);
  }

  /** For work that goes on after the request that starts it. */
  withoutServiceContext<Result>(operation: () => Result): Result {
    return this.contexts.run(null, operation);
  }

  async #currentContext(expectedSession?: string): Promise<ServiceContext> {
    const account = findCurrent(await this.readAll());
    const origin = account?.site ?? this.entry.origin;
    return this.contexts.context(origin, { expectedSession, accountId: account?.id });
  }

  async readAll(): Promise<StoredAccounts> {
    await this.#preferred.sync();
    return this.#file.read();
  }

  /** Changes what is stored now, while no other process does. `edit` cannot wait for a website. */
  change<Result>(edit: (all: StoredAccounts) => Result): Promise<Result> {
    return this.#file.change(edit);
  }

  /** The account that acts in a context, with its session. */
  async saved(context?: ServiceContext): Promise<StoredAccount | null> {
    const scope = context ?? (await this.serviceContext());
    return resolveAccountEntry(await this.readAll(), scope);
  }

  /** Stores a sign-in, or news of an account. */
  async save(
    record: AccountRecord,
    context: ServiceContext,
    options?: SaveOptions,
  ): Promise<StoredAccount> {
    const account = await this.change((all) => storeAccount(all, record, { ...options, context }));
    this.notifyAccount();
    return account;
  }

  /** Fails unless the session that was `sent` is still the one that acts in the context. */
  async assertSession(
    context: ServiceContext,
    sent: StoredAccount,
    { allowMissing = false }: { allowMissing?: boolean } = {},
  ): Promise<StoredAccount | null> {
    const account = await this.saved(context);
    if (account ? !isSameSession(account, sent) : !allowMissing) throw accountChanged();
    return account;
  }

  /** `saved`, with a generation that pages may see. */
  visibleSession(context?: ServiceContext): Promise<StoredAccount | null> {
    return this.#update(context, (account) =>
      publicGeneration(account) ? account : { ...account, sessionGeneration: randomUUID() },
    );
  }

  async actorGeneration(context?: ServiceContext): Promise<string | null> {
    return publicGeneration(await this.saved(context));
  }

  /** Remembers in which language an account reads; with `session`, only while that one stands. */
  async rememberDisplayLanguage(
    language: unknown,
    { context, session }: { context?: ServiceContext; session?: StoredAccount } = {},
  ): Promise<void> {
    if (!isLanguage(language)) return;
    await this.#update(context, (account) =>
      account.displayLanguage === language || (session && !isSameSession(account, session))
        ? account
        : { ...account, displayLanguage: language },
    );
  }

  /** Changes the acting account itself. Mostly nothing is new, and then nobody waits for the file. */
  async #update(
    context: ServiceContext | undefined,
    update: (account: StoredAccount) => StoredAccount,
  ): Promise<StoredAccount | null> {
    const scope = context ?? (await this.serviceContext());
    const account = await this.saved(scope);
    if (!account || update(account) === account) return account;
    return this.change((all) => {
      const found = resolveAccountEntry(all, scope);
      const updated = found && update(found);
      if (updated) all.accounts.set(updated.id, updated);
      return updated;
    });
  }

  /**
   * Signs out the session that was `sent`, or else the acting one. One whose cookie was renewed
   * meanwhile stays, unless `rotated` says that it goes as well.
   */
  async clearSession(
    context: ServiceContext,
    sent?: StoredAccount,
    { rotated = false }: { rotated?: boolean } = {},
  ): Promise<void> {
    const isCleared = await this.change((all) => {
      const found = sent
        ? listAccounts(all, context.origin).find(
            (account) =>
              isSameSession(account, sent) &&
              (rotated || account.session.value === sent.session.value),
          )
        : resolveAccountEntry(all, context);
      if (found) removeAccount(all, found.id);
      return Boolean(found);
    });
    if (isCleared) this.notifyAccount();
  }

  async savedAccounts(): Promise<SavedAccount[]> {
    const { accounts, current } = await this.readAll();
    const views = Array.from(accounts.values(), (account) => ({
      id: account.id,
      site: account.site,
      siteId: this.contexts.siteOf(account.site)?.id ?? null,
      current: account.id === current,
      sessionGeneration: publicGeneration(account),
      account: account.account,
    }));
    return views.sort((a, b) => Number(b.current) - Number(a.current));
  }

  /** The accounts of all sites but one. */
  async otherAccounts(origin: string): Promise<Pick<SavedAccount, 'id' | 'site' | 'account'>[]> {
    const { accounts } = await this.readAll();
    const others = [...accounts.values()].filter(({ site }) => site !== origin);
    return others.map(({ id, site, account }) => ({ id, site, account }));
  }

  /** Makes an account the current one and returns the context in which it acts. */
  async switchAccount(accountId: unknown): Promise<ServiceContext> {
    if (!accountId) throw accountNotFound('未指定要切换的账号。', 400);
    this.#cancelLogin();
    const { id, site } = await this.change((all) => {
      const account = all.accounts.get(String(accountId));
      if (!account) throw accountNotFound('未找到要切换的账号，请重新登录。', 404);
      all.current = account.id;
      return account;
    });
    this.notifyAccount();
    return this.contexts.context(site, { accountId: id });
  }

  /** Goes to a site, signed out where no account of it is stored, and returns its context. */
  async selectSite(siteId: unknown): Promise<ServiceContext> {
    const site = this.contexts.sites.find(({ id, account }) => id === siteId && account);
    if (!site) return this.serviceContext();
    this.#cancelLogin();
    const account = await this.change((all) => {
      const found = resolveAccountEntry(all, site);
      all.current = found?.id ?? null;
      return found;
    });
    this.notifyAccount();
    return this.contexts.context(site.origin, { accountId: account?.id });
  }

  /**
   * Follows the settings whenever one was changed. Only a newly chosen site is gone to: somebody may
   * have switched to an account elsewhere since, and changes his theme now.
   */
  async applySettings(settings: unknown): Promise<void> {
    const { 'general.accountSite': chosen } = Object(settings);
    if (chosen === undefined) return;
    const { isChosen, isMoved } = await this.#preferred.follow(chosen);
    if (isChosen && chosen) await this.selectSite(chosen);
    else if (isMoved && !this.#file.current) this.notifyAccount();
  }

  /** Calls `listener` after every change of who is signed in; the returned function ends that. */
  subscribeAccount(listener: () => unknown): () => void {
    return this.#listeners.add(listener);
  }

  notifyAccount(): void {
    // The request that changed the account may still act for the one before
    this.withoutServiceContext(() => this.#listeners.tell());
  }

  /** Ends every request to a website that is under way, for good. */
  close(): void {
    this.#cancelLogin();
    this.contexts.stop();
  }
}

function accountNotFound(message: string, status: number): Error {
  return failure('E_ACCOUNT_NOT_FOUND', message, { status });
}
