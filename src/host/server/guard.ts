import type { IncomingMessage } from 'node:http';
import { accountChanged } from '#account/accounts';
import { failure } from '#base/failure';
import type { Call } from '#host/router';
import { serviceScopedPath } from '#rules/sites/service-paths';
import { findPluginRoute } from './plugin-http.ts';

/**
 * Any website can send requests to this port, also under a name of its own that leads here. Returns
 * the origin of our pages.
 */
export function assertLocal({ headers, socket }: IncomingMessage): string {
  const isLocal =
    /^(?:127\.0\.0\.1|localhost):\d+$/.test(headers.host ?? '') &&
    /^(?:::ffff:)?127\.0\.0\.1$/.test(socket.remoteAddress ?? '');
  if (!isLocal) throw refusal(403, '仅允许本机访问。');
  const origin = `http://${headers.host}`;
  if (headers.origin !== undefined && headers.origin !== origin) throw foreignOrigin();
  return origin;
}

/** Fails unless a request may go on to its route. */
export async function assertAllowed(call: Call): Promise<void> {
  assertOwnRead(call);
  assertOwnWrite(call);
  await assertSameAccount(call);
  if (call.url.pathname.startsWith('/api/') && call.studio.projects.isSwitching) {
    throw refusal(503, '正在切换项目，稍后再试。');
  }
}

/**
 * A picture or a link on a website sends a request, too. It names no origin, but browsers say that it
 * comes from elsewhere. Pages and plugins can be linked to.
 */
function assertOwnRead({ request, url: { pathname } }: Call): void {
  const { 'sec-fetch-site': sender = 'none' } = request.headers;
  const isOurs = /^\/(?:site\/)?api\/(?!plugins\/[^/]+\/http(?:\/|$))/.test(pathname);
  if (isOurs && sender !== 'none' && sender !== 'same-origin') throw foreignOrigin();
}

/**
 * A foreign page cannot send this type of content without asking first. What takes other types has
 * to name our pages as its origin instead.
 */
function assertOwnWrite({ studio, request, url: { pathname, origin } }: Call): void {
  const { method = '', headers } = request;
  if (method === 'GET' || method === 'HEAD') return;
  const isOwnPage = headers.origin === origin;
  const isForwarded =
    /^\/(?:site\/api\/|api\/plugins\/[a-z0-9][a-z0-9-]{0,63}\/http(?:\/|$))/.test(pathname) ||
    findPluginRoute(studio, { method, pathname }) !== null;
  if (isForwarded && !isOwnPage) throw foreignOrigin();
  const type = headers['content-type'];
  const isUpload =
    method === 'POST' && uploadPaths.has(pathname) && type === 'application/octet-stream';
  if (!isForwarded && !(isUpload && isOwnPage) && type !== 'application/json') {
    throw refusal(415, '写入请求需要使用 JSON。');
  }
}

const uploadPaths = new Set(['/api/uploads', '/api/workspace/upload']);

/** A page that still shows the account before must not act for the one after. */
async function assertSameAccount({ studio, request, url: { pathname } }: Call): Promise<void> {
  const shown = request.headers['x-sylvent-session-generation'];
  const isScoped = pathname === '/api/vontrel' || serviceScopedPath(pathname);
  if (shown === undefined || !isScoped) return;
  const generation = await studio.services.vontrel.actorGeneration();
  if (shown !== (generation ?? 'signed-out')) throw accountChanged();
}

function refusal(status: number, message: string): Error {
  return failure('E_INPUT', message, { status });
}

function foreignOrigin(): Error {
  return refusal(403, '请求来源与本机工作台不一致。');
}
