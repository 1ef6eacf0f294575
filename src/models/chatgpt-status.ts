import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codexHome } from '#agent/codex/program';
import type { ChatgptStatus } from '#api/connection';
import { LruMap } from '#base/lru-map';
import { parseObject } from '#base/parse-object';
import type { Environment } from '#config/user-paths';
import { runCli } from './codex-cli.ts';

interface Reading {
  /** What the answer depends on. */
  readonly source: string;
  readonly answer: Promise<Answer>;
  until: number;
}

interface Answer {
  readonly status: ChatgptStatus;
  /** Whether it is worth remembering. */
  readonly isCertain: boolean;
}

const freshMs = 15_000;
/** The last one of each Codex home. */
const readings = new LruMap<string, Reading>(20);

/** Whether Codex is signed in, as it was within the last seconds. */
export async function chatgptStatus(environment: Environment): Promise<ChatgptStatus> {
  const home = codexHome(environment);
  const source = `${environment.SYLVENT_CODEX ?? ''}\0${await stampOf(authFile(environment))}`;
  const known = readings.get(home);
  if (known?.source === source && Date.now() < known.until) return (await known.answer).status;
  const answer = readStatus(environment);
  const reading = { source, answer, until: Number.POSITIVE_INFINITY };
  readings.set(home, reading);
  const { status, isCertain } = await answer.finally(() => {
    reading.until = 0;
  });
  if (isCertain) reading.until = Date.now() + freshMs;
  return status;
}

export function clearChatgptStatusCache(environment: Environment): void {
  readings.delete(codexHome(environment));
}

/** What the file says in which Codex keeps its sign-in; null when it holds none. */
export async function readAuthFileStatus(environment: Environment): Promise<ChatgptStatus | null> {
  const text = await readFile(authFile(environment), 'utf8').catch(() => ''); // as good as none
  const { tokens, OPENAI_API_KEY: key } = parseObject(text) ?? {};
  const { access_token, refresh_token, id_token } = Object(tokens);
  if (access_token || refresh_token || id_token) {
    return { loggedIn: true, method: 'chatgpt', ...decodeIdToken(id_token) };
  }
  return typeof key === 'string' && key.trim() ? { loggedIn: true, method: 'apikey' } : null;
}

/** Whose token it is. It is only read here, so nobody needs to check its signature. */
function decodeIdToken(token: unknown): { email: string | null; plan: string | null } {
  const payload = Buffer.from(String(token).split('.')[1] ?? '', 'base64url').toString();
  const { email, 'https://api.openai.com/auth': account } = parseObject(payload) ?? {};
  return { email: toText(email), plan: toText(Object(account).chatgpt_plan_type) };
}

/** Starts Codex only where the file cannot be enough: the user's own may keep its sign-in elsewhere. */
async function readStatus(environment: Environment): Promise<Answer> {
  const stored = await readAuthFileStatus(environment);
  if (stored && !environment.SYLVENT_CODEX) return { status: stored, isCertain: true };
  const { ok, text, missing } = await runCli(environment, ['login', 'status']);
  if (missing) {
    const status = { loggedIn: false, method: null, error: '没有找到 Codex CLI。' };
    return { status, isCertain: false };
  }
  const isSignedOut = /not logged in/i.test(text);
  if (isSignedOut || !/logged in/i.test(text)) {
    const status = stored ?? { loggedIn: false, method: null };
    return { status, isCertain: Boolean(stored) || ok || isSignedOut };
  }
  const { email = null, plan = null } = stored ?? {};
  const method = methodOf(text);
  const account = method === 'chatgpt' ? { email, plan } : {};
  return { status: { loggedIn: true, method, ...account }, isCertain: true };
}

function methodOf(text: string): ChatgptStatus['method'] {
  if (/chatgpt/i.test(text)) return 'chatgpt';
  return /api key/i.test(text) ? 'apikey' : 'other';
}

function authFile(environment: Environment): string {
  return join(codexHome(environment), 'auth.json');
}

async function stampOf(file: string): Promise<string> {
  const stats = await stat(file).catch(() => null);
  return stats ? `${stats.mtimeMs} ${stats.size}` : 'missing';
}

function toText(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
