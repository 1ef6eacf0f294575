import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { chatForm } from './model-service/chat-form.ts';
import { responsesForm } from './model-service/responses-form.ts';
import type { ModelRequest, ModelStep, ReplyForm } from './model-service/steps.ts';

export * from './model-service/steps.ts';

/**
 * A model service on this computer that answers what a test tells it to, in the form that it is
 * asked for: `/responses` or `/chat/completions`.
 */
export class ModelService {
  readonly requests: ModelRequest[] = [];
  /** What it answers when it is asked for its models; without it there is no such address. */
  models?: unknown;
  readonly #replies: (readonly ModelStep[])[] = [];
  readonly #subagentReplies: (readonly ModelStep[])[] = [];
  readonly #server = createServer((request, response) => {
    const chunks: Buffer[] = [];
    request.on('data', (chunk) => chunks.push(chunk));
    request.on('end', async () => {
      const text = Buffer.concat(chunks).toString();
      const { method = '', url: path = '', headers } = request;
      const body = text && JSON.parse(text);
      const asked: ModelRequest = { method, path, headers, body, isAbandoned: false };
      response.on('close', () => {
        asked.isAbandoned = !response.writableEnded;
      });
      this.requests.push(asked);
      await this.#answer(asked, response);
    });
  });

  static async start(): Promise<ModelService> {
    const service = new ModelService();
    service.#server.listen(0, '127.0.0.1');
    await once(service.#server, 'listening');
    return service;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/v1`;
  }

  /** The next reply; replies are given in the order in which they were stated. */
  reply(...steps: ModelStep[]): this {
    this.#replies.push(steps);
    return this;
  }

  /** The next reply to a subagent, which asks while other agents do. */
  replyToSubagent(...steps: ModelStep[]): this {
    this.#subagentReplies.push(steps);
    return this;
  }

  async stop(): Promise<void> {
    this.#server.closeAllConnections();
    this.#server.close();
    await once(this.#server, 'close');
  }

  async #answer(request: ModelRequest, response: ServerResponse): Promise<void> {
    if (this.models && /\/models(?:\?|$)/.test(request.path)) {
      response.writeHead(200, { 'content-type': 'application/json' });
      response.end(JSON.stringify(this.models));
      return;
    }
    const createForm = Object.entries(forms).find(([end]) => request.path.endsWith(end))?.[1];
    const isSubagent = request.headers['x-openai-subagent'] === 'collab_spawn';
    const steps = createForm && (isSubagent ? this.#subagentReplies : this.#replies).shift();
    if (!steps) {
      response.writeHead(404, { 'content-type': 'application/json' });
      response.end('{"error":{"message":"The test has no reply for this"}}');
      return;
    }
    const refusal = steps.find((step) => step.kind === 'refuse');
    if (refusal) {
      response.writeHead(refusal.status, { 'content-type': 'application/json' });
      response.end(refusal.body);
      return;
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const form = createForm();
    for (const step of steps) {
      if (step.kind === 'pause') await wait(step.ms);
      if (step.kind === 'break') {
        response.write('\n', () => response.destroy()); // what was said before still arrives
        return;
      }
      for (const text of form.step(step, request)) response.write(text);
    }
    for (const text of form.end()) response.write(text);
    response.end();
  }
}

const forms: Readonly<Record<string, () => ReplyForm>> = {
  '/responses': responsesForm,
  '/chat/completions': chatForm,
};
