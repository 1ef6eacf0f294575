/*
 * Tries the session store on real files: signing in and out, changing the account or site, what
 * pages are shown of a session, and for whom a request acts. A new folder, environment and store
 * are made before each test and kept in shared variables, so no test sees the accounts of another.
 * The helpers build records, save them through the store and shorten its list of accounts to
 * strings that are easy to compare. Several tests open a second store, or a reader that knows only
 * the environment, on the same file, because the file and not the memory has to carry the state.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { cnOrigin, globalOrigin } from '#rules/sites/sites';
import { readAccountLanguage } from './account-language.ts';
import type { AccountRecord } from './accounts.ts';
import { SessionStore } from './session-store.ts';

/**
 * Part of the cookie value of every record built here, so a search for it in any output finds a
 * leaked session.
 */
const secret = 'cookie-value';
/**
 * Matched as a subset of the error, so its message is left open.
 */
const changed = { code: 'E_ACCOUNT_CHANGED', status: 409 };

let folder: string;
let environment: Record<string, string>;
let store: SessionStore;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'accounts-'));
  environment = { SYLVENT_VONTREL: join(folder, 'vontrel.json') };
  store = new SessionStore({ environment });
});
afterEach(() => rm(folder, { recursive: true }));

const chooseSite = (accountSite: string) =>
  writeFile(join(folder, 'settings.json'), JSON.stringify({ general: { accountSite } }));

/**
 * Without a person the account is null and the cookie value is the same each time, so two such
 * records differ only by what the store adds when it saves them.
 */
function record(person?: string, more: Partial<AccountRecord> = {}): AccountRecord {
  const account = person ? { id: person, name: person, slug: null, role: null, image: null } : null;
  const session = { name: 'sid', value: `${secret} ${person}` };
  return { session, account, connectedAt: '2026-01-01T00:00:00.000Z', expiresAt: null, ...more };
}

/**
 * Takes the context of the given site rather than the acting one, so somebody can sign in to a
 * second site while an account of the first is current. Returns the stored account, whose id and
 * generation the tests need later.
 */
function signIn(person: string, origin = globalOrigin) {
  return store.save(record(person), store.contexts.context(origin), { current: true, add: true });
}

async function listPeople() {
  const accounts = await store.savedAccounts();
  return accounts.map(({ account, current }) => `${account?.id}${current ? ' acts' : ''}`);
}

describe('signing in', () => {
  test('adds accounts of several people and sites, and replaces the session of the same person', async () => {
    await signIn('ann');
    await signIn('bob');
    await signIn('cid', cnOrigin);
    const ann = await signIn('ann');
    // The acting account is sorted to the front. The sort is stable, so "cid" before "bob" is the
    // order in which the store holds them.
    expect(await listPeople()).toEqual(['ann acts', 'cid', 'bob']);
    expect(await store.saved()).toEqual(ann);
    // The mask drops the bits for the file type; what remains lets only the owner read and write.
    expect((await stat(store.file)).mode & 0o777).toBe(0o600);
  });

  test('again takes the place of the session that it was begun for, or of none', async () => {
    const context = store.contexts.context(globalOrigin);
    // An expected session of null demands that nobody is signed in yet; the next save names the
    // generation that it replaces.
    const first = await store.save(record(), context, { expectedSession: null });
    const { sessionGeneration: expectedSession } = first;
    const second = await store.save(record(), context, { expectedSession });
    expect(second.id).toBe(first.id);
    // Both expectations were right once, but the second save gave the account a new generation, so
    // neither null nor the first one fits now.
    for (const stale of [null, expectedSession]) {
      await expect(store.save(record(), context, { expectedSession: stale })).rejects.toMatchObject(
        changed,
      );
    }
    // The record names another site than the context in which it is saved.
    await expect(store.save({ ...second, site: cnOrigin }, context)).rejects.toMatchObject(changed);
    // Both sessions have the same id and the same cookie value, so only the generation can tell
    // that the first was replaced.
    await expect(store.assertSession(context, first)).rejects.toMatchObject(changed);
    expect(await store.assertSession(context, second)).toEqual(second);
  });

  test('at the same time in several processes loses nobody', async () => {
    const people = Array.from({ length: 8 }, (_, index) => `p${index}`);
    await Promise.all(
      people.map((person) => {
        // A store of its own shares no memory with the others, as in another process, so only the
        // handling of the file can keep eight simultaneous changes from overwriting each other.
        const other = new SessionStore({ environment });
        return other.save(record(person), other.contexts.context(globalOrigin), { add: true });
      }),
    );
    // Sorted because the order in which the saves finish is not fixed.
    expect((await store.savedAccounts()).map(({ account }) => account?.id).sort()).toEqual(people);
  });
});

describe('signing out', () => {
  test('ends the session that was sent, then the next account acts; the last leaves no file', async () => {
    const ann = await signIn('ann');
    const bob = await signIn('bob');
    const context = store.contexts.context(globalOrigin);
    // Only the cookie value differs; the generation stays, so this still counts as the session
    // that `bob` holds.
    const renewed = { ...bob, session: { ...bob.session, value: 'renewed' } };
    await store.change((all) => all.accounts.set(bob.id, renewed));
    // This news still carries the old cookie. The language has to be stored without bringing that
    // cookie back over the renewed one.
    await store.save({ ...bob, displayLanguage: 'zh' }, context);
    expect(await store.saved(context)).toEqual({ ...renewed, displayLanguage: 'zh' });
    await store.clearSession(context, bob); // the website ended a cookie that nobody uses any more
    expect(await listPeople()).toEqual(['bob acts', 'ann']);
    // The call before compared cookie values, "cookie-value bob" with "renewed", and removed
    // nothing. With `rotated` the generation is enough, so bob goes and ann acts.
    await store.clearSession(context, bob, { rotated: true });
    expect(await listPeople()).toEqual(['ann acts']);
    await store.clearSession(context, ann);
    await expect(stat(store.file)).rejects.toMatchObject({ code: 'ENOENT' });
    expect(await store.saved()).toBeNull();
  });
});

describe('the session cookie', () => {
  test('is in nothing that pages see', async () => {
    await signIn('ann');
    // The second list leaves out the Chinese site, so ann, who is on the global one, is in both
    // lists and the search has something to find.
    const shown = [await store.savedAccounts(), await store.otherAccounts(cnOrigin)];
    expect(JSON.stringify(shown)).not.toContain(secret);
  });

  // Each row gives the content of the file and the expected message. The error of a JSON parser
  // may quote the text it failed on, which is why the secret stands in the broken files.
  test.each([
    ['no JSON', `{"session":{"value":"${secret}"}`, '网站连接文件无法读取：不是有效 JSON。'],
    ['JSON that ends early', `{"value": ${secret}`, '网站连接文件无法读取：不是有效 JSON。'],
    ['another format', `{"format":"other","x":"${secret}"}`, '网站连接文件无法识别。'],
    ['no sites', '{"format":"sylvent.vontrel/3","accounts":{}}', '网站连接文件无法识别。'],
    ['nothing', 'null', '网站连接文件无法识别。'],
  ])('is in no error, and a file with %s stays as it is', async (_, text, message) => {
    await writeFile(store.file, text);
    // Turns the rejection into a value. Had the sign-in succeeded, there would be no message and
    // the next line would fail.
    const error = await signIn('ann').catch((reason) => reason);
    expect(error.message).toBe(message);
    expect(`${error.stack} ${JSON.stringify(error)} ${error.cause}`).not.toContain(secret);
    // A sign-in that cannot read the file must not replace it, or the accounts in it would be
    // lost.
    expect(await readFile(store.file, 'utf8')).toBe(text);
    expect(await readAccountLanguage(environment)).toBeNull();
  });

  test('of an earlier release gets a name that does not come from it, once for all', async () => {
    const { session, account, ...times } = record('ann');
    // The older format holds a single session at the top level and no generation.
    const old = { format: 'sylvent.vontrel/2', site: globalOrigin, session, account, ...times };
    await writeFile(store.file, JSON.stringify(old));
    expect(await store.actorGeneration()).toBeNull();
    // Both calls find no public generation, but each looks again inside its change of the file.
    // The later one meets the UUID that the earlier one stored and keeps it.
    const [one, two] = await Promise.all([store.visibleSession(), store.visibleSession()]);
    expect(one?.sessionGeneration).toMatch(/^[0-9a-f-]{36}$/);
    expect(two).toEqual(one);
    expect(await store.actorGeneration()).toBe(one?.sessionGeneration);
  });
});

describe('changing the account', () => {
  test('crosses sites, voids a sign-in under way and tells everybody', async () => {
    const cancelLogin = vi.fn();
    store = new SessionStore({ environment, cancelLogin });
    const ann = await signIn('ann');
    await signIn('cid', cnOrigin);
    // A listener that rejects must neither fail the switch nor keep the next listener from being
    // told.
    const failing = vi.fn(async () => Promise.reject('no'));
    // Returns the context in which it is called. Null shows that listeners run outside the request
    // that changed the account, even though the switch below is made within one.
    const listener = vi.fn(() => store.contexts.running);
    store.subscribeAccount(failing);
    const unsubscribe = store.subscribeAccount(listener);
    const context = await store.withServiceContext(() => store.switchAccount(ann.id));
    expect(context).toMatchObject({ id: 'global', accountId: ann.id });
    expect([store.site, await store.saved(context)]).toEqual([globalOrigin, ann]);
    expect(listener.mock.results).toEqual([{ type: 'return', value: null }]);
    expect(cancelLogin).toHaveBeenCalledOnce();
    unsubscribe();
    await store.selectSite('cn');
    expect(await listPeople()).toEqual(['cid acts', 'ann']);
    // The switch and the choice of a site each told the failing listener; the other had
    // unsubscribed in between.
    expect([failing.mock.calls.length, listener.mock.calls.length]).toEqual([2, 1]);
  });

  // An empty id is refused before the file is touched, hence 400. The others are looked up and
  // missed; "__proto__" would find something if accounts were kept as properties of a plain
  // object.
  test.each([
    ['', 400],
    ['nobody', 404],
    ['__proto__', 404],
  ])('to %j is refused', async (accountId, status) => {
    const refusal = { code: 'E_ACCOUNT_NOT_FOUND', status };
    await expect(store.switchAccount(accountId)).rejects.toMatchObject(refusal);
  });

  test('to a site without accounts signs out, whatever is still learnt of the others', async () => {
    const ann = await signIn('ann');
    await chooseSite('cn');
    const context = await store.selectSite('cn');
    // News of an account is saved without `current`, so it updates ann but does not make her act
    // again.
    await store.save({ ...ann, displayLanguage: 'zh' }, store.contexts.context(globalOrigin));
    expect([await store.saved(context), await store.saved()]).toEqual([null, null]);
    expect(await listPeople()).toEqual(['ann']);
  });

  test('follows the site in the settings when it is chosen, not at every other setting', async () => {
    const ann = await signIn('ann');
    await signIn('cid', cnOrigin);
    await chooseSite('global');
    await store.applySettings({ 'general.accountSite': 'global' });
    expect(await listPeople()).toEqual(['ann acts', 'cid']);
    const [, cid] = await store.savedAccounts();
    await store.switchAccount(cid?.id);
    // The site is the same as at the last call and only the theme is new, so the switch to cid has
    // to outlast it.
    await store.applySettings({ 'general.accountSite': 'global', 'appearance.theme': 'dark' });
    expect(await listPeople()).toEqual(['cid acts', 'ann']);
    expect(ann.site).toBe(globalOrigin);
  });

  test('moves the place to sign in with the region of somebody without an account', async () => {
    const listener = vi.fn();
    store.subscribeAccount(listener);
    // Reads the preferred site before the settings are written, so that the region below counts as
    // a move.
    await store.readAll();
    await writeFile(join(folder, 'settings.json'), '{"general":{"region":"CN"}}');
    await store.applySettings({ 'general.accountSite': '', 'general.region': 'CN' });
    // The empty site is no choice, so no site is gone to. The repeated call moves nothing, and the
    // listener hears of one change in all.
    await store.applySettings({ 'general.accountSite': '', 'general.region': 'CN' });
    expect([store.site, listener.mock.calls.length]).toEqual([cnOrigin, 1]);
  });
});

test('each request acts for the account that was current when it came', async () => {
  const ann = await signIn('ann');
  const seen = await store.withServiceContext(async () => {
    // Bob becomes current in the middle of ann's request. Outside the context he acts at once,
    // while inside `saved` goes on returning ann.
    await store.withoutServiceContext(() => signIn('bob'));
    const outside = await store.withoutServiceContext(() => store.saved());
    return [
      await store.saved(),
      outside?.account?.id,
      (await store.serviceContext()).expectedSession,
    ];
  }, ann.sessionGeneration);
  expect(seen).toEqual([ann, 'bob', ann.sessionGeneration]);
});

test('the language of the account is there before any host is', async () => {
  await signIn('ann');
  // Not a language that the store accepts, so the call changes nothing and the reader still finds
  // null.
  await store.rememberDisplayLanguage('fr');
  expect(await readAccountLanguage(environment)).toBeNull();
  await store.rememberDisplayLanguage('zh');
  expect(await readAccountLanguage(environment)).toBe('zh');
});

test('nothing is signed in or asked any more once the program stops', async () => {
  // Taken before the store closes, to show that a context already handed out is stopped too: its
  // signal is aborted, and a save with it is refused.
  const context = await store.serviceContext();
  store.close();
  const message = '宿主已停止，未完成的网站请求已取消。';
  expect(context.signal.reason.message).toBe(message);
  await expect(store.save(record('ann'), context)).rejects.toThrow(message);
  await expect(store.serviceContext()).rejects.toThrow(message);
});
