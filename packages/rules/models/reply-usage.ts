import { createFrameSplitter, eventFrame } from '#base/event-stream';
import {
  type ChatUsageMetrics,
  cacheUsage,
  isCount,
  type OutputSpeed,
  shortestMs,
} from './usage-metrics.ts';

/** What one reply of a model cost, as far as it said so. */
export interface UsageSample {
  readonly input: unknown;
  readonly cached: unknown;
  readonly speed?: OutputSpeed;
}

/** Measures one reply while its text arrives. Times are those of a clock that only goes forward. */
export class ChatStreamUsage {
  #first: number | null = null;
  #last = 0;

  text(at: number = performance.now()): void {
    this.#first ??= at;
    this.#last = at;
  }

  finish({ input, cached, output, reasoning, textOnly, hasReasoning }: ReplyCounts): UsageSample {
    const durationMs = this.#last - (this.#first ?? this.#last);
    const outputTokens = textTokens({ output, reasoning, hasReasoning });
    const isMeasured = textOnly && outputTokens > 0 && durationMs >= shortestMs;
    return { input, cached, ...(isMeasured && { speed: { outputTokens, durationMs } }) };
  }
}

interface ReplyCounts {
  readonly input?: unknown;
  readonly cached?: unknown;
  readonly output?: unknown;
  readonly reasoning?: unknown;
  /** No tool was called, and something was said. */
  readonly textOnly: boolean;
  readonly hasReasoning: boolean;
}

function textTokens({ output, reasoning, hasReasoning }: Omit<ReplyCounts, 'textOnly'>): number {
  if (!isCount(output)) return 0;
  if (isCount(reasoning)) return output - reasoning;
  return hasReasoning ? 0 : output; // how much of it was reasoning is not known
}

/** What a completed reply of the Responses form says about itself. */
export function responsesUsage(stream: ChatStreamUsage, response: unknown): UsageSample {
  const { output, usage } = Object(response);
  const { input_tokens, input_tokens_details, output_tokens, output_tokens_details } =
    Object(usage);
  const items = (Array.isArray(output) ? output : []).map(Object);
  return stream.finish({
    input: input_tokens,
    cached: Object(input_tokens_details).cached_tokens,
    output: output_tokens,
    reasoning: Object(output_tokens_details).reasoning_tokens,
    hasReasoning: items.some((item) => item.type === 'reasoning'),
    textOnly:
      items.some((item) => item.type === 'message') &&
      items.every((item) => item.type === 'reasoning' || isPlainText(item)),
  });
}

function isPlainText({ type, content }: { type?: unknown; content?: unknown }): boolean {
  return (
    type === 'message' &&
    Array.isArray(content) &&
    content.every((part) => Object(part).type === 'output_text')
  );
}

interface ThreadUsage {
  input: number;
  cached: number;
  complete: boolean;
  speed?: OutputSpeed;
}

/** Adds up what passes through one connection, which the main turn shares with its side tasks. */
export function observeChatUsage() {
  const threads = new Map<string, ThreadUsage>();
  return {
    add(thread: unknown, { input, cached, speed }: UsageSample): void {
      if (typeof thread !== 'string' || !thread) return;
      const usage = threads.get(thread) ?? { input: 0, cached: 0, complete: true };
      threads.set(thread, usage);
      const pair = cacheUsage(input, cached);
      usage.complete &&= pair !== undefined;
      usage.input += pair?.inputTokens ?? 0;
      usage.cached += pair?.cachedInputTokens ?? 0;
      if (speed) usage.speed = speed;
    },

    /** `totalInput` is what the agent counted: the cache figure holds only if both saw the same. */
    read(thread: unknown, totalInput: unknown): Pick<ChatUsageMetrics, 'cache' | 'speed'> {
      const usage = threads.get(thread as string);
      if (!usage) return {};
      const { input, cached, complete, speed } = usage;
      const cache = complete && input === totalInput && cacheUsage(input, cached);
      return { ...(cache && { cache }), ...(speed && { speed }) };
    },
  };
}

const longestEvent = 2 * 1024 * 1024;

/**
 * Listens to a reply of the Responses form that is passed on, and calls `add` once, when it is
 * complete. Whatever it cannot read ends the listening, never the reply.
 */
export function observeResponsesStream(add: (sample: UsageSample) => void) {
  const stream = new ChatStreamUsage();
  const frames = createFrameSplitter();
  let isOver = false;
  const take = (frame: string): void => {
    const { data } = eventFrame(frame);
    if (isOver || !data || data === '[DONE]') return;
    const { type, delta, response } = Object(JSON.parse(data));
    if (type === 'response.output_text.delta' && delta) stream.text();
    if (type !== 'response.completed') return;
    isOver = true;
    add(responsesUsage(stream, response));
  };
  return (chunk: Uint8Array): void => {
    if (isOver) return;
    try {
      frames.take(chunk).forEach(take);
      isOver ||= frames.pending > longestEvent;
    } catch {
      isOver = true; // no event as we know them: there is nothing to measure
    }
  };
}
