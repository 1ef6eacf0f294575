/*
 * Checks what the host does with a request around the routes: whom it lets in, which bodies it
 * takes, how it words a refusal, when it passes a path to a plugin, and what makes it read the
 * state anew. One host serves all tests, and the expected refusals are constants shared between
 * them. The last test leaves a broken account file in the host's home folder, so a test that needs
 * the account belongs before it.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';
import type { PluginRequest, PluginRuntime } from '#host/services';

let host: TestHost;
let ownPage: { readonly origin: string };
beforeAll(async () => {
  host = await startHost();
  // The port is known only once the host runs, so the origin cannot be a constant at the top.
  ownPage = { origin: new URL(host.url).origin };
});
afterAll(() => host.stop());

const json = 'application/json';
const binary = 'application/octet-stream';
/**
 * These refusals tell the checks apart: `notLocal` is about the name in the Host header, `notOurs`
 * about the page that asks, and `notJson` about the type of the body.
 */
const notLocal = { status: 403, body: { error: '仅允许本机访问。' } };
const notOurs = { status: 403, body: { error: '请求来源与本机工作台不一致。' } };
const notJson = { status: 415, body: { error: '写入请求需要使用 JSON。' } };
const nothing = { status: 404, body: { error: '没有这个入口。' } };

describe('a request', () => {
  // No route answers '/api/x', so `nothing` means that the request got past the checks.
  // 'localhost:1' does and 'localhost' does not: the name needs a port, but it is not compared
  // with the one the host listens on. A raw upload without an origin is refused for its type,
  // whereas '/site/' and plugin paths are refused for the missing origin.
  test.each([
    ['for a name without a port', 'GET', '/api/x', { host: 'localhost' }, notLocal],
    ['for a foreign name that leads here', 'GET', '/api/x', { host: 'evil.example:80' }, notLocal],
    ['for this computer', 'GET', '/api/x', { host: 'localhost:1' }, nothing],
    ['from a website', 'GET', '/api/x', { origin: 'http://evil.example' }, notOurs],
    ['from another local server', 'GET', '/', { origin: 'http://127.0.0.1:1' }, notOurs],
    ['of a picture on a website', 'GET', '/api/x', { 'sec-fetch-site': 'cross-site' }, notOurs],
    ['of a picture in our page', 'GET', '/api/x', { 'sec-fetch-site': 'same-origin' }, nothing],
    ['to write JSON', 'POST', '/api/x', {}, nothing],
    ['to write text', 'POST', '/api/x', { 'content-type': 'text/plain' }, notJson],
    ['to write some JSON', 'POST', '/api/x', { 'content-type': `${json}; charset=x` }, notJson],
    ['to delete without a type', 'DELETE', '/api/x', { 'content-type': '' }, notJson],
    ['to upload from nowhere', 'POST', '/api/uploads', { 'content-type': binary }, notJson],
    ['to the website from nowhere', 'POST', '/site/api/x', {}, notOurs],
    ['to a plugin from nowhere', 'POST', '/api/plugins/a/http/x', {}, notOurs],
    ['that is no JSON object', 'POST', '/api/cards', {}, { status: 400 }, '[]'],
    ['for a name that is badly written', 'GET', '/%', {}, { status: 400 }],
  ])('%s', async (_, method, path, headers, answer, body = '{}') => {
    // A row without a sixth entry sends '{}'. Only the fields that `answer` names are compared, so
    // a bare status leaves the body open.
    expect(await host.ask(method, path, body, headers)).toMatchObject(answer);
  });

  test('of a page that shows an account from before', async () => {
    // The header names the session the page was made for. 'before' is not the present one, so the
    // answer is 409. Nobody is signed in here, so 'signed-out' fits and the request goes through.
    const stale = { 'x-sylvent-session-generation': 'before' };
    expect(await host.ask('GET', '/api/models', undefined, stale)).toMatchObject({
      status: 409,
      headers: { 'x-sylvent-account-changed': '1' },
      body: { error: '账号已变化，旧操作已取消，请重试。', code: 'E_ACCOUNT_CHANGED' },
    });
    const signedOut = { 'x-sylvent-session-generation': 'signed-out' };
    expect(await host.ask('GET', '/api/models', undefined, signedOut)).toMatchObject({
      status: 200,
    });
  });

  test('for a service that is not there says so', async () => {
    const body = { error: '终端在这个版本中还不可用。' };
    // The path is known but its service is missing, which 501 sets apart from the 404 of an
    // unknown path.
    expect(await host.ask('GET', '/api/terminals/targets')).toMatchObject({ status: 501, body });
  });
});

describe('the path of a plugin', () => {
  const asked: PluginRequest[] = [];
  beforeAll(() => {
    // Claims '/notes' alone, whatever the method, and keeps each request so that the test can look
    // at what the plugin was given.
    const dshRuntime: Partial<PluginRuntime> = {
      findMatchingPluginHttp: (_, path) => (path === '/notes' ? { pluginName: 'notes' } : null),
      async handleHttp(_, request) {
        asked.push(request);
        return {
          status: 201,
          headers: { 'Content-Type': 'text/css', Connection: 'x' },
          body: 'a{}',
        };
      },
      stop: async () => {},
    };
    Object.assign(host.studio.space, { dshRuntime });
  });

  test('is answered by the plugin', async () => {
    // Under '/api/x' the type 'text/plain' gets a 415, but a plugin's path takes it, provided that
    // the origin is that of our own page.
    const headers = { ...ownPage, 'content-type': 'text/plain' };
    expect(await host.ask('POST', '/notes?a=1&b=%20', 'text', headers)).toMatchObject({
      status: 201,
      headers: { 'content-type': 'text/css', 'x-content-type-options': 'nosniff' },
      body: 'a{}',
    });
    // The query reaches the plugin twice: as it was sent, with '%20', and decoded, with a space.
    const sent = { method: 'POST', path: '/notes', queryString: 'a=1&b=%20' };
    expect(asked).toMatchObject([{ ...sent, query: { a: '1', b: ' ' } }]);
    expect(String(asked[0]?.bodyBuffer)).toBe('text');
  });

  test('takes no more than 4 MiB', async () => {
    // One byte too many: the limit is 4 * 1024 * 1024 = 4194304 bytes, and this body has 4194305.
    const body = Buffer.alloc(4 * 1024 * 1024 + 1);
    const refused = { status: 413, body: { error: '请求体超过限制。' } };
    expect(await host.ask('POST', '/notes', body, ownPage)).toMatchObject(refused);
  });

  test('is closed to other pages', async () => {
    // A request without an origin counts as one from another page.
    expect(await host.ask('POST', '/notes')).toMatchObject(notOurs);
  });
});

test('only what was written makes the next state be read anew', async () => {
  // The spy watches and still lets the real `drop` run.
  const drop = vi.spyOn(host.studio.snapshots, 'drop');
  await host.ask('GET', '/api/settings');
  await host.ask('POST', '/api/cards', {});
  // Neither the GET nor the POST without content may drop the snapshot: the method alone does not
  // count as a write.
  expect(drop).not.toHaveBeenCalled();
  await host.ask('POST', '/api/diagnostics/error', {});
  expect(drop).toHaveBeenCalledOnce();
});

test('while another project opens, its page is there already', async () => {
  // Only the getter is replaced, and no project really changes. It is restored at the end, since
  // the next test asks the same host for its state.
  const switching = vi.spyOn(host.studio.projects, 'isSwitching', 'get').mockReturnValue(true);
  const { body } = await host.ask('GET', '/api/state');
  expect(body).toEqual({ error: '正在切换项目，稍后再试。' });
  // The page has to load during a switch, so '/' must give something other than the refusal.
  expect((await host.ask('GET', '/')).body).not.toEqual(body);
  switching.mockRestore();
});

test('an account file that cannot be read is never taken for signed out', async () => {
  await mkdir(join(host.home, '.sylvent'), { recursive: true });
  // '{' is incomplete JSON, so the file is there but cannot be read. Taken for signed out, the
  // request would get a 200 with `sessionGeneration` null; it must fail with 409 instead.
  await writeFile(join(host.home, '.sylvent/vontrel.json'), '{');
  expect(await host.ask('GET', '/api/state')).toMatchObject({
    status: 409,
    body: { code: 'E_SERVICE_CONFIG' },
  });
});
