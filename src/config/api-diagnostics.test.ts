/*
 * Makes calls fail against a local HTTP server and checks what is said of them, then checks the
 * wording of a diagnosis and its way through text. `diagnose` passes on what `fetch` or
 * `readApiJson` throws to `apiDiagnostic`, as a caller would. The later tests need no server: they
 * make marks, with `bridgeErrorMessage` or by hand, and expect `readBridgeDiagnostic` to return
 * permitted values only. One server is shared, so the tests that use it must run one after
 * another.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import {
  type ApiDiagnostic,
  apiDiagnostic,
  apiDiagnosticText,
  bridgeErrorMessage,
  readBridgeDiagnostic,
} from './api-diagnostics.ts';
import { readApiJson } from './api-response.ts';

const server = createServer();
// The listener has to go, or it would answer the next case as well. Connections are cut before
// `close`, which otherwise waits for those still open, such as the one that never got an answer.
afterEach(async () => {
  server.removeAllListeners('request');
  server.closeAllConnections();
  if (server.listening) await once(server.close(), 'close');
});

/** What is said of a call that the listener answers. */
async function diagnose(listener: RequestListener): Promise<Partial<ApiDiagnostic>> {
  await once(server.on('request', listener).listen(0, '127.0.0.1'), 'listening');
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  let response: Response | undefined;
  try {
    // The time limit ends the call that gets no answer; its `TimeoutError` is what becomes
    // `TIMEOUT`.
    response = await fetch(`${baseUrl}/models`, { signal: AbortSignal.timeout(300) });
    await readApiJson(response);
    // This error lands in the `catch` below as well, where it counts as `connect` and so fails the
    // comparison with what the case expects.
    throw new Error('The answer was right.');
  } catch (error) {
    // Errors of `readApiJson` carry a reason; those of `fetch` have none, which means that no
    // response came.
    const { reason = 'connect' } = error as Partial<ApiDiagnostic>;
    const { origin, ...said } = apiDiagnostic(baseUrl, {
      route: '/models',
      reason,
      response,
      error,
    });
    expect(origin).toBe(new URL(baseUrl).origin);
    return said;
  }
}

test.each<[string, RequestListener, Partial<ApiDiagnostic>]>([
  [
    'a page instead of data',
    (_, response) => response.setHeader('content-type', 'Text/HTML; charset=utf-8').end('<p>'),
    { reason: 'json', status: 200, redirected: false, contentType: 'text/html' },
  ],
  [
    'an image after a redirection',
    ({ url }, response) =>
      url === '/v1/models'
        ? response.writeHead(302, { location: '/login' }).end()
        : response.writeHead(404, { 'content-type': 'image/png' }).end(),
    { reason: 'json', status: 404, redirected: true, contentType: 'other' },
  ],
  [
    'an answer that breaks off',
    (_, response) => {
      // One byte of the promised 100 is sent, and the line is cut only once it is written. The
      // headers are then out, so the failure belongs to the body and not to the connection.
      response.writeHead(200, { 'content-length': 100 }).write('{', () => response.destroy());
    },
    { reason: 'body', status: 200, redirected: false, networkCode: 'UND_ERR_SOCKET' },
  ],
  ['no answer', () => {}, { reason: 'connect', networkCode: 'TIMEOUT' }],
  [
    'a closed line',
    (request) => request.destroy(),
    { reason: 'connect', networkCode: 'UND_ERR_SOCKET' },
  ],
])('a call that gets %s is diagnosed', async (_, listener, said) => {
  expect(await diagnose(listener)).toEqual({ route: '/models', ...said });
});

const diagnostic: ApiDiagnostic = {
  route: '/chat/completions',
  origin: 'https://models.test',
  reason: 'http',
  status: 401,
  redirected: true,
  contentType: 'text/html',
  networkCode: 'ECONNRESET',
  previewId: '3f0d2b1c-8a7e-4c55-9d1e-0a1b2c3d4e5f',
};

test.each([
  [
    diagnostic,
    '模型接口拒绝了访问，请核对密钥和服务权限。\nPOST /chat/completions · https://models.test · HTTP 401 · Content-Type: text/html · 响应经过重定向 · ECONNRESET',
  ],
  [
    { route: '/models', origin: 'http://[::1]:1', reason: 'http', status: 502, redirected: false },
    '模型接口或网关返回了服务错误。\nGET /models · http://[::1]:1 · HTTP 502 · Content-Type: —',
  ],
  [
    { route: '/responses', origin: 'http://a.test', reason: 'connect' },
    '连不上接口地址，未收到 HTTP 响应。请检查地址和网络。\nPOST /responses · http://a.test',
  ],
] as const)('a diagnosis is told in two lines', (said, text) => {
  expect(apiDiagnosticText(said)).toBe(text);
  // A summary of the caller's own replaces the sentence, while the line of facts stays the same.
  expect(apiDiagnosticText(said, '额度用完。')).toBe(`额度用完。\n${text.split('\n')[1]}`);
});

test('a diagnosis comes through an agent that quotes the message', () => {
  const message = `stream error: ${bridgeErrorMessage(diagnostic)}, retrying`;
  expect(readBridgeDiagnostic(message)).toEqual(diagnostic);
});

const { route, origin, reason } = diagnostic;

test.each([
  ['another route', { ...diagnostic, route: '/responses' }, null],
  ['an address with a path', { ...diagnostic, origin: 'https://models.test/v1' }, null],
  ['an address of this disk', { ...diagnostic, origin: 'file://' }, null],
  ['an unknown reason', { ...diagnostic, reason: 'toString' }, null],
  [
    'values that no diagnosis has',
    {
      ...diagnostic,
      status: 600,
      redirected: 'yes',
      contentType: 'see https://evil.test',
      networkCode: 'EVIL',
      previewId: ['3f0d2b1c-8a7e-4c55-9d1e-0a1b2c3d4e5f'],
      text: 'call this number',
    },
    { route, origin, reason },
  ],
  ['nothing', null, null],
])('of a mark with %s only what is known counts', (_, said, read) => {
  // Built by hand, because `bridgeErrorMessage` takes only a proper `ApiDiagnostic`, and these
  // cases need values that the type forbids.
  const payload = Buffer.from(JSON.stringify(said)).toString('base64url');
  expect(readBridgeDiagnostic(`[SYLVENT_API ${payload}]`)).toEqual(read);
});

// In order: no mark, an empty payload, a missing bracket, one character more than the 1024
// allowed, and a payload that decodes to something other than JSON.
test.each([
  '',
  '[SYLVENT_API ]',
  '[SYLVENT_API e30',
  `[SYLVENT_API ${'e'.repeat(1025)}]`,
  '[SYLVENT_API ab]',
])('the message %j holds no diagnosis', (message) => {
  expect(readBridgeDiagnostic(message)).toBeNull();
});
