/*
 * Checks which sites result from given settings, which settings are refused and how stored
 * addresses and preferences map to a site. Environments are plain objects passed in, so the real
 * one plays no part. Refusals are told apart by their message, which shows the check that stopped
 * each case.
 */
import { describe, expect, test } from 'vitest';
import {
  cnIdentity,
  cnOrigin,
  globalOrigin,
  knownSites,
  officialIdentity,
  preferredSiteIdFromSettings,
  sameSite,
  serviceIdentity,
  trustedSites,
} from './sites.ts';

const global = {
  id: 'global',
  origin: globalOrigin,
  identity: serviceIdentity,
  account: true,
} as const;
const cn = { id: 'cn', origin: cnOrigin, identity: cnIdentity, account: true } as const;
/**
 * Makes an environment whose setting is the JSON array of the given entries, valid or not.
 */
const regions = (...entries: unknown[]) => ({ SYLVENT_SERVICE_REGIONS: JSON.stringify(entries) });

describe('the sites that the program trusts', () => {
  test.each([
    ['without settings', {}, [global, cn]],
    [
      'with sign-in closed on one',
      regions({ id: 'cn', capabilities: { account: false } }),
      [global, { ...cn, account: false }],
    ],
    [
      'with one that moved',
      regions({ id: 'global', origin: 'https://new.test/', identity: 'https://id.test' }),
      [{ ...global, origin: 'https://new.test', identity: 'https://id.test' }, cn],
    ],
  ])('%s', (_, environment, sites) => {
    expect(trustedSites(environment)).toEqual(sites);
  });

  // Order matters for the messages: three entries fail on their number before one is looked at. A
  // null entry is read as an empty object and so has an unknown id. `account: null` is refused
  // because a default stands in for undefined alone. The last case is valid by itself and fails
  // once both sites are put together.
  test.each([
    ['no JSON', { SYLVENT_SERVICE_REGIONS: '[' }, '网站配置不是有效 JSON。'],
    ['too many', regions(1, 2, 3), '网站配置需要是至多两个网站的数组。'],
    ['one that is null', regions(null), '网站配置包含未知或重复的网站。'],
    ['an unknown one', regions({ id: 'eu' }), '网站配置包含未知或重复的网站。'],
    ['one named twice', regions({ id: 'cn' }, { id: 'cn' }), '网站配置包含未知或重复的网站。'],
    [
      'an address that is no text',
      regions({ id: 'cn', origin: 1 }),
      '网站配置包含未知或重复的网站。',
    ],
    [
      'a sign-in that is neither open nor closed',
      regions({ id: 'cn', capabilities: { account: null } }),
      '网站的账号能力需要是布尔值。',
    ],
    [
      'an open line',
      regions({ id: 'cn', origin: 'http://a.test' }),
      '网站地址需要是不带路径的 HTTPS 来源。',
    ],
    [
      'an address with a path',
      regions({ id: 'cn', identity: 'https://a.test/b' }),
      '网站地址需要是不带路径的 HTTPS 来源。',
    ],
    ['no address', regions({ id: 'cn', origin: 'a.test' }), '网站地址无法识别。'],
    [
      "the other site's address",
      regions({ id: 'global', origin: cnOrigin }),
      '不同网站不能使用相同来源。',
    ],
  ])('settings with %s are refused', (_, environment, message) => {
    expect(() => trustedSites(environment)).toThrow(message);
  });
});

// A site named this way replaces the whole list and may use plain http. If its origin is a trusted
// one, it takes that site's id and identity, but its account is open even though the regions
// closed it.
test.each([
  [
    'http://localhost:8080',
    { id: 'custom', origin: 'http://localhost:8080', identity: 'http://localhost:8080' },
  ],
  [`${globalOrigin}/`, global],
])('a single site can be named for all: %s', (site, expected) => {
  const closed = regions({ id: 'global', capabilities: { account: false } });
  const sites = knownSites({ ...closed, SYLVENT_VONTREL_SITE: site });
  expect(sites).toEqual([{ ...expected, account: true }]);
});

// The first setting that says something decides: account site, then region, then download source.
// A region of blanks counts as none, while `US` settles on `global` before the download source is
// asked.
test.each([
  [{ 'general.accountSite': 'cn', 'general.region': 'US' }, 'cn'],
  [{ 'general.region': ' CN ' }, 'cn'],
  [{ 'general.region': 'US', 'general.downloadSource': 'china' }, 'global'],
  [{ 'general.region': ' ', 'general.downloadSource': 'china' }, 'cn'],
  [{ 'general.downloadSource': 'global' }, 'global'],
  [{}, 'cn'],
])('somebody with the settings %j starts at the site %s', (settings, site) => {
  expect(preferredSiteIdFromSettings(settings, { fallback: 'cn' })).toBe(site);
});

test('an earlier address of a site still means that site, and no other', () => {
  for (const former of ['https://old.sylvent.invalid', 'https://www.old.sylvent.invalid']) {
    expect([sameSite(former, globalOrigin), sameSite(former, cnOrigin)]).toEqual([true, false]);
  }
  // Addresses are compared as exact text, so the same host over http is a different one.
  expect(sameSite('http://old.sylvent.invalid', globalOrigin)).toBe(false);
  expect(sameSite('https://a.test', 'https://a.test')).toBe(true);
});

// `globalOrigin` belongs to an official site too, but as its origin, not its identity.
test('only the identities of the official sites are official', () => {
  const identities = [serviceIdentity, cnIdentity, globalOrigin, undefined];
  expect(identities.map(officialIdentity)).toEqual([true, true, false, false]);
});
