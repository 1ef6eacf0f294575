/*
 * Sets plain `fetch` against `fetchPatiently` on one local server that holds its answers back. The
 * limits are cut to 100 ms, and the server is released only after both plain calls have failed, so
 * the patient ones must have outlasted them.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { fetchPatiently } from './fetch-patiently.ts';

test('a server may think for longer than fetch would wait', async () => {
  const { promise: thought, resolve: decide } = Promise.withResolvers<void>();
  const server = createServer(async ({ url }, response) => {
    // Sends the headers and a first piece, so that here the limit on the body runs out, not the
    // one on the headers.
    if (url === '/begun') response.write('well, ');
    await thought;
    response.end('yes');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  await limitFetch(100);
  const { port } = server.address() as AddressInfo;
  const ask = async (send: typeof fetch, path: string) =>
    (await send(`http://127.0.0.1:${port}${path}`)).text();
  // Started before the plain calls and awaited after `decide()`; awaiting it here would never end.
  const patient = Promise.all([ask(fetchPatiently, '/'), ask(fetchPatiently, '/begun')]);
  await Promise.all([
    expect(ask(fetch, '/')).rejects.toMatchObject({ cause: { code: 'UND_ERR_HEADERS_TIMEOUT' } }),
    expect(ask(fetch, '/begun')).rejects.toMatchObject({ cause: { code: 'UND_ERR_BODY_TIMEOUT' } }),
  ]);
  decide();
  expect(await patient).toEqual(['yes', 'well, yes']);
});

/** Shortens the five minutes that every `fetch` of this process waits. */
async function limitFetch(ms: number): Promise<void> {
  await fetch('data:,'); // the first call makes the dispatcher
  const key = Symbol.for('undici.globalDispatcher.1');
  const usual = Reflect.get(globalThis, key);
  Reflect.set(globalThis, key, new usual.constructor({ headersTimeout: ms, bodyTimeout: ms }));
  // The dispatcher belongs to the whole process, so later tests need the usual one back.
  onTestFinished(() => void Reflect.set(globalThis, key, usual));
}
