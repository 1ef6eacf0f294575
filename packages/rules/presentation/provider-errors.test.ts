/*
 * Follows error texts of providers and tools to the sentences a user reads: who has to sign in,
 * what the provider refused, and which arguments were at fault. Several cases feed a finished
 * sentence back in, since it must be recognised like the raw error.
 */
import { expect, test } from 'vitest';
import {
  failureNote,
  formatProviderJsonError,
  isCliSwitchableError,
  resolveSessionAuthPrompt,
} from './provider-errors.ts';

const expired = (name: string) => `${name} sign-in expired. Please sign in again.`;
const signedOut = (name: string) => `Not signed in to ${name}. Please sign in.`;

// A name in the message outweighs the model, as `agy:` does over `cli.other/model`. With neither a
// name nor a model, ChatGPT is the answer.
test.each([
  ['401 Unauthorized', 'chatgpt/gpt-5', 'chatgpt', expired('ChatGPT')],
  ['401: unauthorized', 'sylvent.platform/mode/fast', 'platform', expired('Sylvent')],
  ['token_expired', 'sylvent/fast', 'platform', expired('Sylvent')],
  ['{"error":{"code":"token_expired"}}', 'cli.claude/opus', 'claude', expired('Claude Code')],
  ['Failed to refresh token: kimi login', undefined, 'kimi', expired('Kimi Code')],
  ['agy: Not logged in', 'cli.other/model', 'agy', signedOut('Antigravity')],
  ['Not logged in', undefined, 'chatgpt', signedOut('ChatGPT')],
  ['Not logged in. Please run /login', undefined, 'chatgpt', expired('ChatGPT')],
  ['平台模型尚未接通，请先登录平台账号。', undefined, 'platform', signedOut('Sylvent')],
])('%s of the model %s: who has to sign in', (message, modelRef, who, text) => {
  const prompt = resolveSessionAuthPrompt(message, { modelRef, language: 'en' });
  // A prompt without a `driverId`, as for the platform, is told by its `kind`.
  expect([prompt?.driverId ?? prompt?.kind, prompt?.text]).toEqual([who, text]);
  // The sentence in the default language must lead back to the same prompt, here asked for in
  // English.
  const stored = resolveSessionAuthPrompt(message, { modelRef })?.text;
  expect(resolveSessionAuthPrompt(stored, { modelRef, language: 'en' })).toEqual(prompt);
});

// `{name}` inside a provider's message must survive translation as plain text. A blank code counts
// as none, a type alone says too little, and text behind the JSON body keeps it from being read.
test.each([
  ['401 Unauthorized', null],
  ['400 Bad Request: {"error":{"code":"model_not_found"}}', '当前服务商不支持所选模型'],
  [
    '{"error":{"code":"odd","message":" {name} is odd "}}',
    '模型服务拒绝了请求：{name} is odd（odd）',
  ],
  ['{"error":{"message":"No","code":" "}}', '模型服务拒绝了请求：No'],
  ['{"error":{"code":"constructor"}}', null],
  ['{"error":{"type":"server_error"}}', null],
  ['{"error":["No"]} and more', null],
  ['CODEX_BYOK_RESTRICTED_BY_API_CREDIT_PROMO', '当前 OpenAI 组织启用了'],
  [undefined, null],
])('the error %s reads %s', (message, text) => {
  const sentence = formatProviderJsonError(message);
  // Only the beginning of a sentence is compared, as far as the expected text goes; where null is
  // expected, the result itself must be null.
  expect(text && sentence ? sentence.slice(0, text.length) : sentence).toBe(text);
});

test('a key that Codex may not use is known by its code and by the sentence made of it', () => {
  const code = 'codex_BYOK_restricted_by_api_credit_promo';
  const messages = [code, formatProviderJsonError(code), 'invalid_api_key', null];
  // An invalid key is an error with a sentence of its own, yet no reason to switch to another
  // agent.
  expect(messages.map(isCliSwitchableError)).toEqual([true, true, false, false]);
});

test.each([
  [
    'Too big: expected string to have <=200 characters',
    'Input validation failed: a field exceeds 200 characters. This call did not run or write any content.',
  ],
  [
    'Required',
    'Input validation failed: a required field is missing or too short. This call did not run or write any content.',
  ],
  ['Odd', 'Input validation failed. This call did not run or write any content.'],
])('a call whose arguments were refused with "%s" did nothing', (reason, note) => {
  const text = `Input validation error: ${reason}`;
  // The image stands first to show that the text is looked for among all parts.
  const result = { content: [{ type: 'image' }, { type: 'text', text }] };
  expect(failureNote({ id: 'a', result }, 'en')).toBe(note);
  expect(failureNote({ id: 'a', result: null, error: { message: text } }, 'en')).toBe(note);
  // The same reason without the `Input validation error` prefix is not taken for refused
  // arguments.
  expect(failureNote({ id: 'a', error: { message: reason } }, 'en')).toBeNull();
});
