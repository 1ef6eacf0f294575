import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { createAgentHome } from '#stand-ins/agent-home';
import { serve } from './server.ts';
import type { Studio, StudioOptions } from './studio.ts';

export interface Answer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  /** Parsed, when it is JSON. */
  // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
  readonly body: any;
}

export interface TestHost {
  readonly url: string;
  /** Of the open project. */
  readonly directory: string;
  /** The user's home folder; everything that Sylvent keeps for the user is in it. */
  readonly home: string;
  readonly studio: Studio;
  /** As a page asks: a `body` that is no text and no bytes goes out as JSON. */
  ask(
    method: string,
    path: string,
    body?: unknown,
    headers?: Readonly<Record<string, string>>,
  ): Promise<Answer>;
  /** Also removes the project and the home. */
  stop(): Promise<void>;
}

/** A host of its own project and user; nothing of whoever runs the tests is seen or touched. */
export async function startHost(options: StudioOptions = {}): Promise<TestHost> {
  const { directory: home, path, remove, ...user } = await createAgentHome();
  const directory = options.directory ?? path('研究 [1]');
  const environment = {
    ...user.environment,
    GIT_CONFIG_NOSYSTEM: '1',
    CODEX_HOME: path('.codex'),
    CLAUDE_CONFIG_DIR: path('.claude'),
    SYLVENT_PROJECTS: path('.sylvent/projects.json'),
    SYLVENT_DISABLE_MODEL_AUTO_REFRESH: '1',
    SYLVENT_PORT: '0',
    ...options.environment,
  };
  const complete = { projectsDirectory: path('projects'), ...options, directory, environment };
  try {
    const { url, studio, stop } = await serve(complete);
    return {
      url,
      directory,
      home,
      studio,
      ask: (method, path, body, headers) => ask(new URL(path, url), { method, body, headers }),
      stop: () => stop().finally(remove),
    };
  } catch (error) {
    await remove();
    throw error;
  }
}

interface Question {
  readonly method: string;
  readonly body?: unknown;
  readonly headers?: Readonly<Record<string, string>> | undefined;
}

/** With `node:http`: `fetch` names no host and no origin but its own. */
async function ask(url: URL, { method, body = {}, headers }: Question): Promise<Answer> {
  const isWrite = method !== 'GET' && method !== 'HEAD';
  const isFinished = typeof body === 'string' || body instanceof Uint8Array;
  const content = isWrite ? Buffer.from(isFinished ? body : JSON.stringify(body)) : '';
  const described = { 'content-type': 'application/json', 'content-length': content.length };
  const sent = request(url, {
    method,
    agent: false,
    headers: { ...(isWrite && described), ...headers },
  });
  sent.end(content);
  const [response] = (await once(sent, 'response')) as [IncomingMessage];
  const answer = await text(response);
  const isJson = answer !== '' && response.headers['content-type']?.startsWith('application/json');
  return {
    status: response.statusCode ?? 0,
    headers: response.headers as Answer['headers'],
    body: isJson ? JSON.parse(answer) : answer,
  };
}
