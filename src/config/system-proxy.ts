const webKeys = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy'] as const;
const allKeys = ['ALL_PROXY', 'all_proxy'] as const;
export const proxyKeys = [...webKeys, ...allKeys] as const;
const noProxyKeys = ['NO_PROXY', 'no_proxy'] as const;

const schemes = new Map([
  ['PROXY', 'http'],
  ['HTTP', 'http'],
  ['HTTPS', 'https'],
  ['SOCKS', 'socks5h'],
  ['SOCKS5', 'socks5h'],
]);

/** The first usable proxy of a rule such as `PROXY 127.0.0.1:7890; DIRECT`. */
export function proxyUrl(rule: string): string | null {
  for (const entry of rule.split(';')) {
    const [kind = '', address] = entry.trim().split(/\s+/);
    const scheme = schemes.get(kind.toUpperCase());
    if (scheme && address) return `${scheme}://${address}`;
  }
  return null;
}

/**
 * Hands the system's proxy to the programs that we start: they only know these variables. Those that
 * the user set stay. `owned` is what the last call returned.
 */
export function applySystemProxy(
  environment: NodeJS.ProcessEnv,
  rule: string,
  owned: string | null = null,
): string | null {
  const isForeign = (value: string | undefined) => value !== undefined && value !== owned;
  if (proxyKeys.some((key) => isForeign(environment[key]))) return null;
  for (const key of proxyKeys) delete environment[key];
  const url = proxyUrl(rule);
  if (!url) return null;
  for (const key of url.startsWith('socks') ? allKeys : webKeys) environment[key] = url;
  if (noProxyKeys.every((key) => environment[key] === undefined)) {
    for (const key of noProxyKeys) environment[key] = 'localhost,127.0.0.1,::1';
  }
  return url;
}
