import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { Studio } from '#host/studio';
import { findSpace } from './find-space.ts';

interface Upgrade {
  readonly request: IncomingMessage;
  readonly socket: Duplex;
  /** What followed the request already. */
  readonly head: Buffer;
}

/** Answers the request for a WebSocket: a service or a plugin takes it, or it is refused. */
export function answerUpgrade(studio: Studio, upgrade: Upgrade): void {
  const { socket } = upgrade;
  socket.on('error', () => {}); // a page that goes away would end the program
  const refusal = handOver(studio, upgrade);
  if (!refusal) return;
  const answer = `HTTP/1.1 ${refusal}\r\nConnection: close\r\n\r\n`;
  socket.end(answer, () => socket.destroy());
}

/** Returns the status with which to refuse what nobody takes. */
function handOver(studio: Studio, { request, socket, head }: Upgrade): string | null {
  if (!isFromOwnPage(request)) return '403 Forbidden';
  const url = URL.parse(request.url ?? '', 'http://localhost');
  if (!url) return '400 Bad Request';
  if (url.pathname === '/api/speech/stream' && studio.speech) {
    studio.speech.handleUpgrade(request, socket, head);
    return null;
  }
  const { dshRuntime: runtime } = findSpace(studio);
  const match = runtime?.findMatchingPluginUpgrade(url.pathname);
  if (!runtime || !match) return '404 Not Found';
  const { pluginName, subPath } = match;
  runtime.proxyUpgrade(pluginName, { subPath, request, socket, head });
  return null;
}

/** Browsers let every website open a WebSocket to here, and only tell its origin. */
function isFromOwnPage({ headersDistinct, socket }: IncomingMessage): boolean {
  const { host, origin } = headersDistinct; // lists: of several values none is believed
  const [, port] = /^(?:127\.0\.0\.1|localhost|\[::1\]):(\d+)$/i.exec(String(host)) ?? [];
  return (
    /^(?:::1|(?:::ffff:)?127\.0\.0\.1)$/.test(socket.remoteAddress ?? '') &&
    port === String(socket.localPort) &&
    (!origin || String(origin) === `http://${host}`)
  );
}
