/*
 * Describes what chat services send and lets a parsed value through only if it can serve as a
 * piece of an answer. `chatChunk` looks at the top-level fields alone and hands `choices` and
 * `usage` on unchanged, so readers must expect null or absence at nearly every level below.
 */
import { responseIssue } from '#config/api-response';

/** A piece of a chat service's answer, or the whole of it. */
export interface ChatChunk {
  readonly choices?: readonly ChatChoice[] | null;
  readonly usage?: ChatUsage | null;
}

export interface ChatChoice {
  readonly delta?: ChatDelta | null;
  /** In place of `delta` where the answer comes whole. */
  readonly message?: ChatDelta | null;
  readonly finish_reason?: string | null;
}

export interface ChatDelta {
  readonly content?: unknown;
  readonly reasoning_content?: unknown;
  readonly tool_calls?: readonly CallPiece[] | null;
}

export interface CallPiece {
  readonly index?: number | null;
  readonly id?: string | null;
  readonly function?: {
    readonly name?: string | null;
    readonly arguments?: string | object | null;
  } | null;
}

export interface ChatUsage {
  readonly prompt_tokens?: number | null;
  readonly prompt_cache_hit_tokens?: number | null;
  readonly prompt_tokens_details?: { readonly cached_tokens?: number | null } | null;
  readonly completion_tokens?: number | null;
  readonly completion_tokens_details?: { readonly reasoning_tokens?: number | null } | null;
  readonly total_tokens?: number | null;
}

/** Only a stream ends with the figures, alone. */
export function chatChunk(
  value: unknown,
  { reason, raw }: { reason: 'shape' | 'streamShape'; raw: string },
): ChatChunk {
  // `Object` makes an empty object of null, so a bare `null` fails the shape check below rather
  // than the destructuring.
  const { error, choices, usage } = Object(value);
  if (error) throw responseIssue('rejected');
  // `{"usage":{"total_tokens":5}}` passes in a stream, but as a whole answer it throws. An empty
  // `choices` array passes in both.
  const isUsage = reason === 'streamShape' && choices == null && usage;
  if (!Array.isArray(choices) && !isUsage) throw responseIssue(reason, raw);
  return { choices, usage };
}
