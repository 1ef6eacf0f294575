/** The figures under a conversation. What is not known is left out, never zero. */
export interface ChatUsageMetrics {
  readonly context?: { readonly usedTokens: number; readonly windowTokens: number };
  readonly cache?: CacheUsage;
  readonly speed?: OutputSpeed;
}

export interface CacheUsage {
  readonly inputTokens: number;
  readonly cachedInputTokens: number;
}

/** Of visible text, from its first piece to its last. */
export interface OutputSpeed {
  readonly outputTokens: number;
  readonly durationMs: number;
}

/** Shorter replies say nothing about speed. */
export const shortestMs = 100;

export function cacheUsage(
  inputTokens: unknown,
  cachedInputTokens: unknown,
): CacheUsage | undefined {
  return isPositive(inputTokens) && isCount(cachedInputTokens) && cachedInputTokens <= inputTokens
    ? { inputTokens, cachedInputTokens }
    : undefined;
}

/** `info` is the agent's own record of the tokens it used. */
export function contextUsage(
  info: unknown,
  windowTokens: unknown = Object(info).model_context_window,
): ChatUsageMetrics['context'] {
  const usedTokens = Object(Object(info).last_token_usage).total_tokens;
  return isPositive(usedTokens) && isPositive(windowTokens)
    ? { usedTokens, windowTokens }
    : undefined;
}

/** The figures of a stored turn, also of one that older versions wrote. */
export function savedChatMetrics(turn: unknown): ChatUsageMetrics | undefined {
  const { chatMetrics, status, usage } = Object(turn);
  if (!chatMetrics) {
    // Older versions wrote 0 where they did not know.
    const { input_tokens, cached_input_tokens } = Object(usage);
    const cache = cached_input_tokens > 0 && cacheUsage(input_tokens, cached_input_tokens);
    return status === 'completed' && cache ? { cache } : undefined;
  }
  const [context, cache, speed] = [chatMetrics.context, chatMetrics.cache, chatMetrics.speed].map(
    Object,
  );
  const known = {
    ...(isPositive(context.usedTokens) && isPositive(context.windowTokens) && { context }),
    ...(cacheUsage(cache.inputTokens, cache.cachedInputTokens) && { cache }),
    ...(isPositive(speed.outputTokens) &&
      Number.isFinite(speed.durationMs) &&
      speed.durationMs >= shortestMs && { speed }),
  };
  return Object.keys(known).length ? known : undefined;
}

export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function isPositive(value: unknown): value is number {
  return isCount(value) && value > 0;
}
