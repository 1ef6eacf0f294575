import { randomBytes } from 'node:crypto';
import { parseObject } from '#base/parse-object';
import type { ChatUsage } from './chat-chunk.ts';
import { packReasoning } from './reasoning.ts';
import { splitName } from './tools.ts';

/** What of the request its answer is read with. */
export interface CallNames {
  /** Tools that take free text. */
  readonly custom: ReadonlySet<string>;
  readonly namespaces: readonly string[];
  /** Ids that calls in the conversation have already. */
  readonly callIds?: Set<string>;
}

export interface ToolCall {
  id: string;
  name: string;
  arguments: string;
}

export function reasoningItem(text: string) {
  const encrypted_content = packReasoning(text);
  return { type: 'reasoning', id: randomId('rs'), summary: [], encrypted_content };
}

export function messageItem({ id, text }: { id: string; text: string }) {
  const content = [{ type: 'output_text', text, annotations: [] }];
  return { type: 'message', id, role: 'assistant', status: 'completed', content };
}

export function callItem(call: ToolCall, { custom, namespaces, callIds }: CallNames) {
  const named = { call_id: ownId(call.id, callIds), ...splitName(call.name, namespaces) };
  return custom.has(call.name)
    ? { type: 'custom_tool_call', id: randomId('ctc'), ...named, input: freeText(call.arguments) }
    : { type: 'function_call', id: randomId('fc'), ...named, arguments: call.arguments || '{}' };
}

export function responseUsage(usage: ChatUsage) {
  const input_tokens = usage.prompt_tokens ?? 0;
  const output_tokens = usage.completion_tokens ?? 0;
  return {
    input_tokens,
    input_tokens_details: { cached_tokens: cachedTokens(usage) ?? 0 },
    output_tokens,
    output_tokens_details: {
      reasoning_tokens: usage.completion_tokens_details?.reasoning_tokens ?? 0,
    },
    total_tokens: usage.total_tokens ?? input_tokens + output_tokens,
  };
}

export function cachedTokens(usage: ChatUsage): number | null | undefined {
  return usage.prompt_cache_hit_tokens ?? usage.prompt_tokens_details?.cached_tokens;
}

export function randomId(prefix: string, bytes = 8): string {
  return `${prefix}_${randomBytes(bytes).toString('hex')}`;
}

/** Whoever keeps the calls tells them apart by id, but some services count anew in each answer. */
function ownId(id: string, taken = new Set<string>()): string {
  const own = id && !taken.has(id) ? id : randomId('call');
  taken.add(own);
  return own;
}

/** A model that writes the text alone, without the JSON around it, is understood as well. */
function freeText(text: string): string {
  const input = parseObject(text)?.input;
  return typeof input === 'string' ? input : text;
}
