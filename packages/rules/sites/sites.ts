import { failure } from '#base/failure';

/**
 * One of Sylvent's websites, each with accounts and data of its own. Which of them are trusted is
 * said here and by the environment of the program: never by a stored file or a website's answer.
 */
export interface Site {
  /** `custom` is a site that the environment alone names. */
  readonly id: 'global' | 'cn' | 'custom';
  /** Where the account service, the sign-in pages and the hosted workbench answer. */
  readonly origin: string;
  /** What signatures and research identities name; it stays when the service moves. */
  readonly identity: string;
  /** Whether people sign in here. */
  readonly account: boolean;
}

type Environment = { readonly [name: string]: string | undefined };

// Nobody can register a domain that ends in `.invalid`, so a copy of this program that was never
// told its real websites sends no account to a stranger.
export const globalOrigin = 'https://app.sylvent.invalid';
export const serviceIdentity = 'https://sylvent.invalid';
export const cnOrigin = 'https://app.sylvent-cn.invalid';
export const cnIdentity = 'https://sylvent-cn.invalid';

const officialSites: readonly Site[] = [
  { id: 'global', origin: globalOrigin, identity: serviceIdentity, account: true },
  { id: 'cn', origin: cnOrigin, identity: cnIdentity, account: true },
];

/** Where earlier releases found a site: stored sessions still name these addresses. */
const formerOrigins = new Map([
  [globalOrigin, originsOf('old.sylvent.invalid', 'account.sylvent.invalid', 'id.sylvent.invalid')],
  [cnOrigin, originsOf('old.sylvent-cn.invalid')],
]);

/** The sites that this process works with. */
export function knownSites(environment: Environment): readonly Site[] {
  const trusted = trustedSites(environment);
  if (!environment.SYLVENT_VONTREL_SITE) return trusted;
  const origin = originOf(environment.SYLVENT_VONTREL_SITE, { custom: true });
  const site = trusted.find((known) => known.origin === origin);
  return [{ id: 'custom', origin, identity: origin, ...site, account: true }];
}

/** The official sites as `SYLVENT_SERVICE_REGIONS` changes them. */
export function trustedSites(environment: Environment): readonly Site[] {
  const changed = readRegions(environment.SYLVENT_SERVICE_REGIONS || '[]');
  const sites = officialSites.map((site) => changed.get(site.id) ?? site);
  if (new Set(sites.map(({ origin }) => origin)).size < sites.length) {
    throw refusal('不同网站不能使用相同来源。');
  }
  return sites;
}

/** Whether an identity is that of an official site, whatever the environment changes. */
export function officialIdentity(identity: unknown): boolean {
  return officialSites.some((site) => site.identity === identity);
}

/** Whether a stored address means the site that answers at `current` today. */
export function sameSite(saved: string, current: string): boolean {
  return saved === current || (formerOrigins.get(current)?.includes(saved) ?? false);
}

/** The site at which somebody starts who is not signed in. */
export function preferredSiteIdFromSettings(
  settings: { readonly [key: string]: unknown },
  { fallback = 'global' }: { fallback?: 'global' | 'cn' } = {},
): 'global' | 'cn' {
  const site = settings['general.accountSite'];
  if (site === 'cn' || site === 'global') return site;
  const region = String(settings['general.region'] ?? '').trim();
  if (region) return region === 'cn_mainland' || region === 'CN' ? 'cn' : 'global';
  const source = settings['general.downloadSource'];
  if (source === 'china') return 'cn';
  return source === 'global' ? 'global' : fallback;
}

/** The address of a whole site; only a `custom` one may do without encryption. */
export function originOf(value: unknown, { custom = false }: { custom?: boolean } = {}): string {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (!url) throw refusal('网站地址无法识别。');
  const { protocol, username, password, pathname, search, hash, origin } = url;
  const isSecure = protocol === 'https:' || (custom && protocol === 'http:');
  if (!isSecure || username || password || pathname !== '/' || search || hash) {
    throw refusal('网站地址需要是不带路径的 HTTPS 来源。');
  }
  return origin;
}

function originsOf(...hosts: readonly string[]): string[] {
  return hosts.flatMap((host) => [`https://${host}`, `https://www.${host}`]);
}

function readRegions(text: string): Map<unknown, Site> {
  const entries = parseRegions(text);
  if (!Array.isArray(entries) || entries.length > officialSites.length) {
    throw refusal('网站配置需要是至多两个网站的数组。');
  }
  const sites = new Map<unknown, Site>();
  for (const entry of entries) {
    const { id, origin, identity, capabilities } = Object(entry);
    const site = officialSites.find((official) => official.id === id);
    if (!site || sites.has(id) || (origin !== undefined && typeof origin !== 'string')) {
      throw refusal('网站配置包含未知或重复的网站。');
    }
    const { account = true } = Object(capabilities);
    if (typeof account !== 'boolean') throw refusal('网站的账号能力需要是布尔值。');
    sites.set(id, {
      id: site.id,
      origin: origin === undefined ? site.origin : originOf(origin),
      identity: identity ? originOf(identity) : site.identity,
      account,
    });
  }
  return sites;
}

function parseRegions(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw failure('E_INPUT', '网站配置不是有效 JSON。', { cause });
  }
}

function refusal(message: string) {
  return failure('E_INPUT', message);
}
