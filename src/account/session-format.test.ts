/*
 * Checks the session file by passing JSON text through parseAccounts and comparing either the
 * accounts it yields or the text that formatAccounts makes of them. The round trips show that
 * older files move to the current format and that unknown content survives. The other cases cover
 * which account becomes current and which entries are dropped.
 */
import { describe, expect, test } from 'vitest';
import { cnOrigin, globalOrigin, knownSites } from '#rules/sites/sites';
import { formatAccounts, parseAccounts } from './session-format.ts';

const sites = knownSites({});
const parse = (file: object) => parseAccounts(JSON.stringify(file), sites);
const format = 'sylvent.vontrel/3';
/**
 * `more` is spread last, so a case can replace any default or add fields such as id and site.
 */
const entry = (value: string, more = {}) => ({
  session: { name: 'sid', value },
  sessionGeneration: `generation of ${value}`,
  account: null,
  connectedAt: '2026-01-01T00:00:00.000Z',
  expiresAt: null,
  ...more,
});

describe('the file of the signed-in accounts', () => {
  test('of the release that knew one site moves on to where that site is now', () => {
    // Without a generation in the entry, parseAccount has to derive one from the cookie's name and
    // value.
    const { sessionGeneration: _, ...old } = entry('ann', { account: { id: '7', name: 'Ann' } });
    const site = 'https://www.old.sylvent.invalid';
    const all = parse({ format: 'sylvent.vontrel/2', site, serviceGeneration: 1, ...old });
    // The entry has no id of its own, so the key is built from the site's present origin and the
    // profile id 7.
    const id = `${globalOrigin}#7`;
    const sessionGeneration =
      'legacy:6411ac122f13cdab40000d035b7ca7effbe97220390abd27044112156f256c34';
    const account = { ...old, id, sessionGeneration };
    expect(JSON.parse(formatAccounts(all) ?? '')).toEqual({
      format,
      current: globalOrigin,
      currentAccount: id,
      sites: { [globalOrigin]: account },
      accounts: { [id]: { ...account, site: globalOrigin } },
    });
  });

  test('is written as it was read: accounts of unknown sites, unknown fields, nobody signed in', () => {
    const ann = entry('ann', { id: 'ann' });
    // Ann stands in both maps but is read once. Eve's session is no object, which does no harm
    // because entries of unknown sites are not parsed.
    const file = {
      format,
      current: null,
      currentAccount: null,
      sites: { 'https://elsewhere.test': 'anything', [globalOrigin]: ann },
      accounts: {
        eve: { site: 'https://elsewhere.test', session: 5 },
        ann: { ...ann, site: globalOrigin },
        bob: entry('bob', { id: 'bob', site: globalOrigin, later: ['a field'] }),
      },
    };
    const all = parse(file);
    expect([...all.accounts.keys()]).toEqual(['ann', 'bob']);
    expect(JSON.parse(formatAccounts(all) ?? '')).toEqual(file);

    // In this older format the whole file is the entry, so all of it is kept under its site,
    // format included.
    const old = { format: 'sylvent.vontrel/2', site: 'https://elsewhere.test', ...entry('eve') };
    expect(JSON.parse(formatAccounts(parse(old)) ?? '').sites).toEqual({ [old.site]: old });
  });

  // In order: a known key wins even when `current` names another site; eve is no key, so the site
  // decides; an unknown site leaves the first account, ann, as `sites` is read before `accounts`;
  // null means signed out, whatever key is given.
  test.each([
    ['the named account', { current: cnOrigin, currentAccount: 'bob' }, 'bob'],
    ['the account of the named site', { current: cnOrigin, currentAccount: 'eve' }, 'cid'],
    ['the first account', { current: 'https://elsewhere.test' }, 'ann'],
    ['nobody', { current: null, currentAccount: 'bob' }, null],
  ])('signs in %s', (_, named, current) => {
    const accounts = { bob: entry('bob', { site: globalOrigin }) };
    const bySite = {
      [globalOrigin]: entry('ann', { id: 'ann' }),
      [cnOrigin]: entry('cid', { id: 'cid' }),
    };
    expect(parse({ format, ...named, sites: bySite, accounts }).current).toBe(current);
  });

  // `again` shares ann's generation and is dropped despite its other key; the other two lack a
  // cookie value or name. The language goes too, but ann stays.
  test('holds no account without a session, and none twice', () => {
    const all = parse({
      format,
      sites: { [globalOrigin]: entry('ann', { id: 'ann', displayLanguage: 'fr' }) },
      accounts: {
        again: entry('ann', { site: globalOrigin }),
        empty: entry('', { site: globalOrigin }),
        nameless: { site: globalOrigin, session: { value: 'x' } },
      },
    });
    expect([...all.accounts.values()]).toEqual([entry('ann', { id: 'ann', site: globalOrigin })]);
  });
});
