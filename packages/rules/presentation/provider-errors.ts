/*
 * Turns a provider's error into a sentence for the user, and tells whether another agent could
 * still use the key. A sign-in prompt is tried first, then a known code, then the provider's own
 * message; null means that none of them applied.
 */
import type { MessageKey } from '#messages/catalogues';
import { translator } from '#rules/languages/translator';
import { parseProviderJsonError } from './provider-errors/json-error.ts';
import { resolveSessionAuthPrompt, type TurnContext } from './provider-errors/session-auth.ts';

export { failureNote } from './provider-errors/failure-note.ts';
export { type ProviderError, parseProviderJsonError } from './provider-errors/json-error.ts';
export {
  type AuthPrompt,
  resolveSessionAuthPrompt,
  type TurnContext,
} from './provider-errors/session-auth.ts';

/** What to tell the user about an error of a model provider; null when it is none that is known. */
export function formatProviderJsonError(
  message: unknown,
  context: TurnContext = {},
): string | null {
  const prompt = resolveSessionAuthPrompt(message, context);
  if (prompt) return prompt.text;
  const error = parseProviderJsonError(message);
  // A code in the JSON body goes first; the search through the whole text also finds the
  // restriction where there is no JSON.
  const code = error?.code ?? (namesKeyRestriction(message) ? keyRestriction : null);
  const translate = translator(context.language);
  const known = code && sentences.get(code);
  if (known) return translate(known);
  // An unknown code without a message ends here, as it would tell the user nothing.
  if (!error?.message) return null;
  const values = { message: error.message, code };
  return translate(code ? 'agentErrors.rejectedWithCode' : 'agentErrors.rejected', values);
}

/** Whether the provider keeps its key from Codex alone: another agent can work with it. */
export function isCliSwitchableError(message: unknown): boolean {
  // The second check knows the Chinese sentence already made from this code, so a stored message
  // gives the same answer as the raw one.
  return namesKeyRestriction(message) || String(message).includes('限制该密钥在 Codex CLI 中使用');
}

/**
 * Must stay in lower case, because messages are lowered before the comparison.
 */
const keyRestriction = 'codex_byok_restricted_by_api_credit_promo';

/**
 * A Map finds only its own entries: the code `constructor` gives undefined, where a plain object
 * would return an inherited function.
 */
const sentences: ReadonlyMap<string, MessageKey> = new Map([
  [keyRestriction, 'ui.codexByokPromoError'],
  ['invalid_api_key', 'agentErrors.invalidKey'],
  ['insufficient_quota', 'agentErrors.noQuota'],
  ['billing_hard_limit_reached', 'agentErrors.noQuota'],
  ['model_not_found', 'agentErrors.modelNotFound'],
]);

function namesKeyRestriction(message: unknown): boolean {
  return String(message).toLowerCase().includes(keyRestriction);
}
