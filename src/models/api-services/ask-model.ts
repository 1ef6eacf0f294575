/*
 * Puts one question to a model and brings back its answer as plain trimmed text, whichever of two
 * wires the service speaks. The wire picks the route, the names of the fields and the place where
 * the texts are found in the answer. Failures of the call pass through unchanged, while an answer
 * without any text gives an empty string.
 */
import type { ApiWire } from '#rules/models/api-services';
import { callService, type ServiceAccess } from './call-service.ts';

export interface ModelMessage {
  readonly role: string;
  readonly content: string;
}

interface Question {
  readonly wire: ApiWire;
  readonly model: string;
  readonly system?: string;
  readonly input: string | readonly ModelMessage[];
  readonly maxTokens: number;
}

/** The reply of a model to a single question, for which it has no tools. */
export function askModel(access: ServiceAccess, question: Question): Promise<string> {
  return question.wire === 'chat' ? askChat(access, question) : askResponses(access, question);
}

/**
 * In milliseconds; three times the default of a call, as a model takes longer to answer than a
 * list.
 */
const timeout = 60_000;

async function askResponses(
  access: ServiceAccess,
  { model, system, input, maxTokens }: Question,
): Promise<string> {
  // Without a system text, instructions is undefined and JSON leaves it out.
  const body = { model, instructions: system, input, max_output_tokens: maxTokens, store: false };
  const { output_text, output } = await callService(access, '/responses', { body, timeout });
  if (typeof output_text === 'string' && output_text.trim()) return output_text.trim();
  // callService has made sure that output is an array, but not what is in it. Object() turns null
  // into an empty object, so odd items drop out instead of throwing.
  const parts = output.flatMap((item: unknown) => Object(item).content ?? []).map(Object);
  return joinTexts(
    parts
      .filter(({ type }: { type?: unknown }) => type === 'output_text' || type === 'text')
      .map(({ text }: { text?: unknown }) => text),
  );
}

async function askChat(
  access: ServiceAccess,
  { model, system, input, maxTokens }: Question,
): Promise<string> {
  const said = typeof input === 'string' ? [{ role: 'user', content: input }] : input;
  // This wire has no field for instructions, so they go first among the messages.
  const messages = system ? [{ role: 'system', content: system }, ...said] : said;
  const body = { model, messages, max_tokens: maxTokens, stream: false };
  const { choices } = await callService(access, '/chat/completions', { body, timeout });
  return joinTexts(choices.map((choice: unknown) => Object(Object(choice).message).content));
}

/**
 * Joined without a separator, so parts "Hel" and "lo " give "Hello". Whatever isn't a string, such
 * as a null content, is left out.
 */
function joinTexts(texts: readonly unknown[]): string {
  return texts
    .filter((text) => typeof text === 'string')
    .join('')
    .trim();
}
