import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { codeOf, Failure, messageOf } from '#base/failure';
import { observeChatUsage } from '#rules/models/reply-usage';
import { fetchPatiently } from '#system/fetch-patiently';
import { upstreamFailure } from './chat-bridge/failures.ts';
import { forward, type Route } from './chat-bridge/forward.ts';

export { takeChatResponsePreview } from './chat-bridge/previews.ts';

export type ChatBridge = ReturnType<typeof createChatBridge>;

let bridge: ChatBridge | undefined;

/** The one that all projects of this process share. */
export function chatBridge(): ChatBridge {
  bridge ??= createChatBridge();
  return bridge;
}

/**
 * The agent speaks the Responses protocol only. This server on the loopback address translates for
 * services that speak Chat Completions. It holds no keys: the agent brings its own.
 */
export function createChatBridge({ fetch = fetchPatiently } = {}) {
  const routes = new Map<string, Route>();
  const shared = new Map<string, Promise<string>>();
  const server = createServer((request, response) => {
    answer(request, response).catch((error) => sendFailure(response, error));
  });
  let listening: Promise<unknown> | undefined;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, id = '', path = ''] = /^\/(\w+)\/v1(\/[^?]*)?(?:\?|$)/.exec(request.url ?? '') ?? [];
    const route = routes.get(id);
    if (route) await forward({ route, path, request, response, fetch });
    else sendError(response, { status: 404, error: { message: '没有登记的接口' } });
  }

  /** Whoever does not know the address cannot guess it. */
  async function register(route: Route): Promise<{ id: string; url: string }> {
    listening ??= once(server.listen(0, '127.0.0.1').unref(), 'listening');
    await listening;
    const id = randomBytes(12).toString('hex');
    routes.set(id, route);
    return { id, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/${id}/v1` };
  }

  return {
    /** Where an agent reaches the service at `upstream`. */
    url(upstream: string): Promise<string> {
      const url = shared.get(upstream) ?? register({ upstream }).then(({ url }) => url);
      shared.set(upstream, url);
      return url;
    },

    /** The same for one run alone, whose figures are added up until it is closed. */
    async observe(upstream: string) {
      const chatUsage = observeChatUsage();
      const { id, url } = await register({ upstream, chatUsage });
      return { url, chatUsage, close: () => void routes.delete(id) };
    },

    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };
}

function sendFailure(response: ServerResponse, error: Error): void {
  const {
    status = 502,
    code,
    message,
  } = error instanceof Failure
    ? error
    : upstreamFailure(`连不上接口：${codeOf(error.cause) ?? messageOf(error)}`);
  sendError(response, { status, error: { type: code, message } });
}

function sendError(
  response: ServerResponse,
  { status, error }: { status: number; error: object },
): void {
  if (!response.headersSent) response.writeHead(status, { 'content-type': 'application/json' });
  response.end(JSON.stringify({ error }));
}
