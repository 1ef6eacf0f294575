import type { TokenCounts, TokenUsage, TokenUsageInfo } from '#agent/transcript/transcript-events';

/** Counts the tokens of one turn: Codex tells those of its thread, with all earlier turns. */
export class TurnUsage {
  ofTurn = diffBreakdown({}, {});
  info: TokenUsageInfo | null = null;
  #baseline: Breakdown | undefined;
  #hasStarted = false;

  constructor({ isResumed }: { readonly isResumed: boolean }) {
    if (!isResumed) this.#baseline = {};
  }

  startTurn(): void {
    this.#hasStarted = true;
  }

  update({ total, last, modelContextWindow }: ThreadUsage): void {
    if (!total) return;
    // A resumed thread repeats its figures before the turn; else this is after the first request.
    this.#baseline ??= this.#hasStarted ? last && subtract(total, last) : total;
    this.ofTurn = diffBreakdown(total, this.#baseline ?? {});
    this.info = {
      total_token_usage: toCounts(total),
      ...(last && { last_token_usage: toCounts(last) }),
      ...(modelContextWindow && { model_context_window: modelContextWindow }),
    };
  }
}

interface ThreadUsage {
  readonly total?: Breakdown;
  /** Of the last request to the model. */
  readonly last?: Breakdown;
  readonly modelContextWindow?: number | null;
}

/** Figures by the names that Codex gives them. */
type Breakdown = Readonly<Record<string, number>>;

export function diffBreakdown(current: Breakdown, baseline: Breakdown): TokenUsage {
  const counts = toCounts(subtract(current, baseline));
  const { input_tokens, cached_input_tokens, output_tokens } = counts;
  const { reasoning_output_tokens: reasoning_tokens } = counts;
  const details = reasoning_tokens > 0 && { output_tokens_details: { reasoning_tokens } };
  return { input_tokens, cached_input_tokens, output_tokens, ...details };
}

function subtract(minuend: Breakdown, subtrahend: Breakdown): Breakdown {
  const rest = (name: string) => Math.max(0, (minuend[name] ?? 0) - (subtrahend[name] ?? 0));
  return Object.fromEntries(Object.keys(minuend).map((name) => [name, rest(name)]));
}

function toCounts(breakdown: Breakdown): TokenCounts {
  const count = (name: string) => breakdown[name] ?? 0;
  return {
    input_tokens: count('inputTokens'),
    cached_input_tokens: count('cachedInputTokens'),
    output_tokens: count('outputTokens'),
    reasoning_output_tokens: count('reasoningOutputTokens'),
    total_tokens: count('totalTokens'),
  };
}
