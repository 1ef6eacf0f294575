import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Studio } from './studio.ts';

/** A request that passed the guard, with all that answers it. */
export interface Call {
  readonly studio: Studio;
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly url: URL;
  /** What the path holds in place of the names in the pattern, decoded. */
  readonly params: Readonly<Record<string, string>>;
  /** The language in which the page is read. */
  readonly language: string;
  /** The body: one JSON object, checked by whoever uses it. */
  json(): Promise<Readonly<Record<string, unknown>>>;
  /**
   * Called by a write that only moved the view of the board: pages go on with the snapshot that
   * they have, which every other write drops.
   */
  keepSnapshot(): void;
}

export interface Route {
  /** Without one it takes every method. */
  readonly method?: string;
  readonly pattern: RegExp;
  /**
   * What it returns is sent as JSON with status 200, and a `Reply` as it says. It returns nothing
   * when it answered by itself.
   */
  readonly handle: (call: Call) => unknown;
}

/** An answer with a status or a type of its own. */
export class Reply {
  readonly status: number;
  readonly body: unknown;
  readonly headers: Readonly<Record<string, string>>;

  constructor(status: number, body: unknown, headers: Readonly<Record<string, string>> = {}) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

export const get = defineFor('GET');
export const post = defineFor('POST');
export const patch = defineFor('PATCH');
export const del = defineFor('DELETE');

/**
 * Takes every path that a pattern describes. In `/api/cards/:id` the name stands for one segment of
 * the kind in `segments`; a last `*` stands for the rest of the path.
 */
export function any(path: string, handle: Route['handle']): Route {
  return { pattern: compile(path), handle };
}

function defineFor(method: string) {
  return (path: string, handle: Route['handle']): Route => ({ ...any(path, handle), method });
}

const recordId = '[0-9a-f]{64}|[0-9a-f-]{36}(?:~(?:sha1-[0-9a-f]{40}|sha256-[0-9a-f]{64}))?';

const segments: Readonly<Record<string, string>> = {
  id: recordId,
  run: recordId,
  uuid: '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}',
};

function compile(path: string): RegExp {
  const source = path
    .replace(/[.]/g, '\\.')
    .replace(/\*$/, '(?<rest>.*)')
    .replace(/:(\w+)/g, (_, name) => `(?<${name}>${segments[name] ?? '[^/]+'})`);
  return new RegExp(`^${source}$`);
}
