/*
 * Lets plugins answer HTTP requests under paths of their own. `findPluginRoute` asks the runtime
 * of the open project who takes a path; the guard uses it to demand our origin for writes, and
 * `runRoute` to find an answer when no route fits. `forwardPluginHttp` then passes the request on
 * and writes the plugin's reply to the response.
 */
import type { Call } from '#host/router';
import type { PluginRuntime } from '#host/services';
import type { Studio } from '#host/studio';
import { findSpace } from './find-space.ts';
import { readBody } from './read-body.ts';

/**
 * Keeps the runtime that matched, so the request is forwarded to that one without a second look at
 * the open project.
 */
interface PluginRoute {
  readonly runtime: PluginRuntime;
  readonly plugin: string;
}

/** The plugin that registered a path for itself; the pages and what plugins share stay ours. */
export function findPluginRoute(
  studio: Pick<Studio, 'projects'>,
  { method, pathname }: { method: string; pathname: string },
): PluginRoute | null {
  const isOurs = /^\/(?:$|assets\/|favicon|api\/plugins\/)/.test(pathname);
  if (isOurs) return null;
  // While projects are switched there is no runtime, and the path counts as nobody's.
  const { dshRuntime: runtime } = findSpace(studio);
  const match = runtime?.findMatchingPluginHttp(method, pathname);
  return runtime && match ? { runtime, plugin: match.pluginName } : null;
}

/** Has a plugin answer a request, in its own words. */
export async function forwardPluginHttp(
  { request, response, url }: Call,
  { runtime, plugin }: PluginRoute,
): Promise<void> {
  const { method = '', headers } = request;
  // For other methods the whole body is read before the plugin is called; one above the limit of
  // `readBody` fails with 413 and never reaches it.
  const hasBody = method !== 'GET' && method !== 'HEAD';
  const reply = await runtime.handleHttp(plugin, {
    method,
    path: url.pathname,
    queryString: url.search.slice(1),
    query: Object.fromEntries(url.searchParams),
    headers,
    bodyBuffer: hasBody ? await readBody(request) : Buffer.alloc(0),
  });
  // These are defaults. A plugin's header of the same name replaces them, in whatever case it is
  // written.
  const answered = new Headers({
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
  });
  for (const [name, value] of Object.entries(reply.headers ?? {})) answered.set(name, value);
  // Has to follow the plugin's headers, or they would bring these names back.
  for (const name of transport) answered.delete(name);
  response.statusCode = reply.status ?? 200;
  response.setHeaders(answered).end(reply.body);
}

/** How the answer travels is between us and the page. */
const transport = ['content-length', 'transfer-encoding', 'connection'];
