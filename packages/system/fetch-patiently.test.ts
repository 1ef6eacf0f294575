import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { fetchPatiently } from './fetch-patiently.ts';

test('a server may think for longer than fetch would wait', async () => {
  const server = createServer(async (_, response) => {
    await wait(1500);
    response.write('well, ');
    await wait(1500);
    response.end('yes');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  await limitFetch(100);
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const patient = fetchPatiently(url);
  await expect(fetch(url)).rejects.toMatchObject({ cause: { code: 'UND_ERR_HEADERS_TIMEOUT' } });
  expect(await (await patient).text()).toBe('well, yes');
});

/** Shortens the five minutes that every `fetch` of this process waits. */
async function limitFetch(ms: number): Promise<void> {
  await fetch('data:,'); // the first call makes the dispatcher
  const key = Symbol.for('undici.globalDispatcher.1');
  const usual = Reflect.get(globalThis, key);
  Reflect.set(globalThis, key, new usual.constructor({ headersTimeout: ms, bodyTimeout: ms }));
  onTestFinished(() => void Reflect.set(globalThis, key, usual));
}
