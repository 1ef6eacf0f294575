/*
 * Checks how a proxy rule becomes a URL, and how that URL is put into environment variables,
 * replaced and taken out again. The environments are plain objects passed in, so the variables of
 * the test process stay untouched.
 */
import { expect, test } from 'vitest';
import { applySystemProxy, proxyUrl } from './system-proxy.ts';

test.each([
  ['PROXY 127.0.0.1:7890; DIRECT', 'http://127.0.0.1:7890'],
  ['DIRECT;socks5 host:1080', 'socks5h://host:1080'],
  ['HTTPS;HTTPS host:443', 'https://host:443'],
  ['SOCKS4 host:1', null],
  ['', null],
])('the rule %j means %j', (rule, url) => {
  expect(proxyUrl(rule)).toBe(url);
});

test('the variables follow the system, from one proxy to another to none', () => {
  const environment: NodeJS.ProcessEnv = { PATH: '/bin' };
  const noProxy = { NO_PROXY: 'localhost,127.0.0.1,::1', no_proxy: 'localhost,127.0.0.1,::1' };
  const web = 'http://a:1';
  let owned = applySystemProxy(environment, 'PROXY a:1');
  expect(environment).toEqual({
    PATH: '/bin',
    HTTPS_PROXY: web,
    https_proxy: web,
    HTTP_PROXY: web,
    http_proxy: web,
    ...noProxy,
  });
  owned = applySystemProxy(environment, 'SOCKS b:2', owned);
  expect(owned).toBe('socks5h://b:2');
  expect(environment).toEqual({ PATH: '/bin', ALL_PROXY: owned, all_proxy: owned, ...noProxy });
  expect(applySystemProxy(environment, 'DIRECT', owned)).toBeNull();
  // The exclusions are not among the keys that get cleared, so they outlast the proxy.
  expect(environment).toEqual({ PATH: '/bin', ...noProxy });
});

test.each([null, 'http://ours:1'])('a proxy of the user stays when ours was %j', (owned) => {
  const environment = { https_proxy: 'http://mine:1' };
  expect(applySystemProxy(environment, 'PROXY a:1', owned)).toBeNull();
  expect(environment).toEqual({ https_proxy: 'http://mine:1' });
});
