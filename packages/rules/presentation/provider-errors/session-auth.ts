import { anyOf } from '#base/any-of';
import { translator } from '#rules/languages/translator';
import { cliServicePrefix, platformService } from '#rules/models/model-refs';
import { parseProviderJsonError } from './json-error.ts';

/** Whose sign-in a turn lacks, and what to say about it. */
export interface AuthPrompt extends Provider {
  /** `relogin` when the sign-in has expired. */
  readonly mode: 'sign-in' | 'relogin';
  readonly text: string;
}

interface Provider {
  readonly kind: 'chatgpt' | 'cli' | 'platform';
  /** Of the outside agent that has to sign in. */
  readonly driverId: string | null;
  readonly providerName: string;
}

export interface TurnContext {
  /** The model of the turn, such as `cli.claude/opus`. */
  readonly modelRef?: string | null;
  readonly language?: unknown;
}

/** Recognises that a turn failed for want of a valid sign-in. */
export function resolveSessionAuthPrompt(
  message: unknown,
  { modelRef, language }: TurnContext = {},
): AuthPrompt | null {
  if (typeof message !== 'string') return null;
  const { code, message: detail } = parseProviderJsonError(message) ?? {};
  const text = [message, code, detail].join('\n');
  const chosen = providerOf(modelRef ?? '');
  const isExpired = expired.test(text);
  const isSignedOut = signedOut.test(text);
  if (!isExpired && !isSignedOut && !(chosen && refused.test(text))) return null;
  const provider = chosen ?? providerNamedIn(text);
  const mode = isSignedOut && !isExpired ? 'sign-in' : 'relogin';
  const key = mode === 'sign-in' ? 'agentErrors.signedOut' : 'agentErrors.signInExpired';
  return { ...provider, mode, text: translator(language)(key, { name: provider.providerName }) };
}

const chatgpt: Provider = { kind: 'chatgpt', driverId: null, providerName: 'ChatGPT' };
const platform: Provider = { kind: 'platform', driverId: null, providerName: 'Sylvent' };
const codex = cliProvider('codex', 'Codex');
const claude = cliProvider('claude', 'Claude Code');
const kimi = cliProvider('kimi', 'Kimi Code');
const antigravity = cliProvider('agy', 'Antigravity');

function cliProvider(driverId: string, providerName: string): Provider {
  return { kind: 'cli', driverId, providerName };
}

/** By what stands before the slash of a model reference; older references say `sylvent`. */
const providers: ReadonlyMap<string, Provider> = new Map([
  ['chatgpt', chatgpt],
  ['sylvent', platform],
  [platformService.id, platform],
  ...[codex, claude, kimi, antigravity].map(
    (provider) => [cliServicePrefix + provider.driverId, provider] as const,
  ),
]);

// The sentences that this file itself gives are recognised too: stored errors are read again.
const names = Array.from(providers.values(), ({ providerName }) => providerName).join('|');
const expired = anyOf(
  'access token could not be refreshed',
  'refresh token was already used',
  'refresh_token_(?:reused|expired|invalidated)',
  'authentication token has expired',
  '\\btoken_expired\\b',
  'OAuth token has expired',
  'Failed to refresh token',
  'Please log out and sign in again',
  'Please run /login',
  'workspace routing discovery unauthorized',
  `(?:${names}) 登录已(?:失效|过期)`,
  '登录凭据已过期',
);
const signedOut = anyOf(
  '先在设置的[“"]模型服务[”"]里登录 ChatGPT',
  '尚未登录，请先在终端执行',
  '平台模型尚未接通，请先登录平台账号',
  '\\bnot logged in\\b',
  `尚未登录 (?:${names})，请先登录`,
);
/** Only of a provider that one signs in to: with any other, it is the API key that was refused. */
const refused = anyOf(
  '\\b401[\\s:]+Unauthorized',
  '\\bauthentication_error\\b',
  '\\binvalid bearer token\\b',
  're-authenticate',
);

function providerOf(modelRef: string): Provider | undefined {
  return providers.get(modelRef.slice(0, Math.max(0, modelRef.indexOf('/'))));
}

function providerNamedIn(text: string): Provider {
  if (/claude auth login|Claude Code/i.test(text)) return claude;
  if (/kimi login|Kimi Code/i.test(text)) return kimi;
  if (/Antigravity|\bagy\b/i.test(text)) return antigravity;
  return /平台模型尚未接通|登录平台账号|尚未登录 Sylvent/.test(text) ? platform : chatgpt;
}
