import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';
import type { PluginRuntime } from '#host/services';

let host: TestHost;
let port: string;
beforeAll(async () => {
  host = await startHost();
  port = new URL(host.url).port;
  const dshRuntime: Partial<PluginRuntime> = {
    findMatchingPluginUpgrade: (path) =>
      path === '/notes/live' ? { pluginName: 'notes', subPath: '/live' } : null,
    // Ends the connection with what it was given, which makes the plugin's name and the remaining
    // path visible to the test.
    proxyUpgrade: (plugin, { subPath, socket }) => socket.end(`${plugin} ${subPath}`),
    stop: async () => {},
  };
  // Changes the space in place, so `findSpace` returns this runtime when a request arrives.
  Object.assign(host.studio.space, { dshRuntime });
});
afterAll(() => host.stop());

/** What comes back on the connection; `PORT` stands for that of the host. */
function upgrade(path: string, ...headers: string[]): Promise<string> {
  // The connection always comes from the IPv4 loopback, even where a case names `[::1]`; what
  // varies is the path and the headers.
  const socket = connect(Number(port), '127.0.0.1');
  const lines = [`GET ${path} HTTP/1.1`, 'Connection: Upgrade', 'Upgrade: websocket', ...headers];
  socket.write(`${lines.join('\r\n').replaceAll('PORT', port)}\r\n\r\n`);
  // Resolves when the host ends the connection, so a request left open would hang the test.
  return text(socket);
}

test.each([
  ['of a plugin', '/notes/live', ['Host: LOCALHOST:PORT'], 'notes /live'],
  ['of our page', '/notes/live', ['Host: [::1]:PORT', 'Origin: http://[::1]:PORT'], 'notes /live'],
  ['that nobody takes', '/x', ['Host: 127.0.0.1:PORT'], '404 Not Found'],
  ['for speech', '/api/speech/stream', ['Host: 127.0.0.1:PORT'], '404 Not Found'],
  ['for another port', '/notes/live', ['Host: localhost:1'], '403 Forbidden'],
  ['for a foreign name', '/notes/live', ['Host: evil.example:PORT'], '403 Forbidden'],
  [
    'from a website',
    '/x',
    ['Host: localhost:PORT', 'Origin: http://evil.example'],
    '403 Forbidden',
  ],
  ['without a path', 'http://[', ['Host: localhost:PORT'], '400 Bad Request'],
])('a WebSocket %s', async (_, path, headers, answer) => {
  // An answer that starts with a digit is a status and is expanded to the full refusal; other
  // answers are the plugin's text as it is.
  const refusal = /^\d/.test(answer) && `HTTP/1.1 ${answer}\r\nConnection: close\r\n\r\n`;
  expect(await upgrade(path, ...headers)).toBe(refusal || answer);
});

// Stands last because it closes the project that the cases above need.
test('a WebSocket finds nothing while no project is open', async () => {
  await host.studio.projects.close();
  expect(await upgrade('/notes/live', 'Host: localhost:PORT')).toMatch(/^HTTP\/1.1 404/);
});
