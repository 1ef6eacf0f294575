import type { IncomingMessage, ServerResponse } from 'node:http';
import type { UsageSample } from '#rules/models/reply-usage';
import { askService } from './ask-service.ts';
import { readAnswer } from './read-answer.ts';
import { requestBody } from './request-body.ts';
import { ResponseWriter } from './response-writer.ts';
import { Upstream } from './upstream.ts';

export interface Route {
  readonly upstream: string;
  /** Where the figures of each answer go, under the agent's thread. */
  readonly chatUsage?: { add(thread: unknown, sample: UsageSample): void };
}

interface Exchange {
  readonly route: Route;
  /** What the agent asks for, within the route. */
  readonly path: string;
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly fetch: typeof fetch;
}

/** Answers a request of the agent with what the service says to it. */
export async function forward({ route, path, request, response, fetch }: Exchange): Promise<void> {
  const { authorization = '' } = request.headers;
  const left = new AbortController();
  response.on('close', () => {
    if (!response.writableFinished) left.abort(); // nobody reads on, and tokens cost money
  });
  const upstream = new Upstream(route.upstream, { authorization, signal: left.signal, fetch });
  const body = await requestBody(request);
  if (path === '/responses') {
    const thread = request.headers['thread-id'];
    const onUsage = (sample: UsageSample) => route.chatUsage?.add(thread, sample);
    return translate(upstream, { body, response, onUsage });
  }
  const { method = 'GET' } = request;
  const answer = await upstream.send(path, { method, body: body.length > 0 ? body : null });
  const type = answer.headers.get('content-type') ?? 'application/json';
  const content = Buffer.from(await answer.arrayBuffer());
  response.writeHead(answer.status, { 'content-type': type }).end(content);
}

interface Conversation {
  readonly body: Buffer;
  readonly response: ServerResponse;
  readonly onUsage: (sample: UsageSample) => void;
}

/** From here on the agent has its stream: what fails is told in it. */
async function translate(upstream: Upstream, { body, response, onUsage }: Conversation) {
  const { answer, converted } = await askService(upstream, body);
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
  const send = (type: string, fields: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields }, wholeText)}\n\n`);
  const writer = new ResponseWriter(send, { ...converted, onUsage });
  try {
    for await (const chunk of readAnswer(answer)) writer.chunk(chunk);
    writer.finish();
  } catch (error) {
    writer.fail(upstream.diagnose(error as Error, answer));
  }
  response.end();
  // The answer's end follows in a moment and frees the connection; one that stays open is closed.
  await answer.body
    ?.pipeTo(new WritableStream(), { signal: AbortSignal.timeout(500) })
    .catch(() => {});
}

/** Some services cut between the halves of a character; the agent would drop the event. */
function wholeText(_: string, value: unknown): unknown {
  return typeof value === 'string' ? value.toWellFormed() : value;
}
