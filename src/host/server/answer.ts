/*
 * Takes one HTTP request from its checks to its reply. The origin that `assertLocal` returns
 * becomes the base of the call's URL, `assertAllowed` then judges that call, and `runRoute` picks
 * who answers it. A result is sent as a reply, while `undefined` means that the handler wrote to
 * the response itself, as pages and plugins do. An error from any of these steps becomes a reply
 * through `mapError`. Last, a write that succeeded drops the snapshots.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { failure, messageOf } from '#base/failure';
import { send } from '#host/replies';
import { type Call, Reply } from '#host/router';
import { routes } from '#host/routes';
import type { Studio } from '#host/studio';
import { resolveLanguage } from '#rules/languages/languages';
import { mapError } from './error-map.ts';
import { assertAllowed, assertLocal } from './guard.ts';
import { sendPage } from './page-files.ts';
import { findPluginRoute, forwardPluginHttp } from './plugin-http.ts';
import { readJson } from './read-body.ts';

export interface Exchange {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
}

/** Answers a request, whatever goes wrong; fails only when half of the answer is out already. */
export async function answerRequest(studio: Studio, exchange: Exchange): Promise<void> {
  const { request, response } = exchange;
  let isSnapshotKept = false;
  // Reaches the route's handler through the call. A handler that uses it prevents the drop at the
  // end of `answerRequest`.
  const keepSnapshot = () => {
    isSnapshotKept = true;
    studio.snapshots.keepView();
  };
  try {
    const origin = assertLocal(request);
    const call = createCall(studio, { ...exchange, origin, keepSnapshot });
    await assertAllowed(call);
    const result = await runRoute(call);
    if (result !== undefined) await send(response, toReply(result));
  } catch (error) {
    // A second reply cannot begin once headers are out, so the caller gets the error and cuts the
    // connection.
    if (response.headersSent) throw error;
    await sendFailure(studio, { ...exchange, error });
  }
  // Failures are answered with 400 or more, so a refused POST leaves the snapshots alone, while
  // one answered with 200 drops them.
  const isWritten = !readingMethods.has(request.method) && response.statusCode < 300;
  if (isWritten && !isSnapshotKept) studio.snapshots.drop();
}

const readingMethods = new Set<string | undefined>(['GET', 'HEAD', 'OPTIONS']);

function createCall(
  studio: Studio,
  { origin, ...exchange }: Exchange & Pick<Call, 'keepSnapshot'> & { origin: string },
): Call {
  const { request } = exchange;
  // The example gives `zh-CN` and `zh`: the order of the header counts, the weights are cut off.
  const accepted = request.headers['accept-language'] ?? ''; // such as `zh-CN,zh;q=0.9`
  const locales = accepted.split(',').map((entry) => entry.replace(/;.*/, '').trim());
  return {
    ...exchange,
    studio,
    url: new URL(request.url ?? '', origin),
    params: {},
    language: resolveLanguage('system', locales),
    // Reads the body only when a handler asks, because a stream can be read once and
    // `forwardPluginHttp` needs it raw.
    json: () => readJson(request),
  };
}

function toReply(result: unknown): Reply {
  return result instanceof Reply ? result : new Reply(200, result);
}

/** The first route that takes the request answers it, else a plugin or the pages. */
async function runRoute(call: Call): Promise<unknown> {
  const { pathname } = call.url;
  const { method = '' } = call.request;
  // The order of `routes` decides when several patterns fit. A route without a method takes any.
  for (const route of routes) {
    const match = (!route.method || route.method === method) && route.pattern.exec(pathname);
    if (match) return route.handle({ ...call, params: decode(match.groups) });
  }
  const plugin = findPluginRoute(call.studio, { method, pathname });
  if (plugin) return forwardPluginHttp(call, plugin);
  // An unknown path under `/api/` has to end in the 404 below, not in the HTML of the workbench.
  const isPage = method === 'GET' && !pathname.startsWith('/api/');
  if (isPage) return sendPage(call.response, pathname);
  throw failure('E_INPUT', '没有这个入口。', { status: 404 });
}

function decode(groups: Record<string, string> = {}): Record<string, string> {
  // Decoding comes after the match, so `a%2Fb` passes as one segment and only then becomes `a/b`.
  // A malformed escape throws and is answered with 400.
  const entries = Object.entries(groups);
  return Object.fromEntries(entries.map(([name, value]) => [name, decodeURIComponent(value)]));
}

async function sendFailure(
  studio: Studio,
  { request, response, error }: Exchange & { error: unknown },
): Promise<void> {
  const { reply, isUnexpected } = mapError(error);
  if (isUnexpected) {
    // The query stays out of the log: `/api/x?q=1` is recorded as `/api/x`.
    const [path] = (request.url ?? '').split('?', 1);
    studio.errorLog.record({
      stage: `${request.method} ${path}`,
      kind: error instanceof Error ? error.name : typeof error,
      status: reply.status,
      message: messageOf(error),
    });
  }
  await send(response, reply);
}
