import { ChatStreamUsage, type UsageSample } from '#rules/models/reply-usage';
import type { CallPiece, ChatChoice, ChatChunk, ChatUsage } from './chat-chunk.ts';
import {
  type CallNames,
  cachedTokens,
  callItem,
  messageItem,
  randomId,
  reasoningItem,
  responseUsage,
  type ToolCall,
} from './response-items.ts';

export type SendEvent = (type: string, fields: object) => void;

export interface WriterOptions extends CallNames {
  readonly onUsage?: ((sample: UsageSample) => void) | undefined;
}

/** The agent takes a longer silence for a broken connection. */
const keepAliveMs = 1000;

/** Tells the answer of a chat service in the events that the agent reads. */
export class ResponseWriter {
  readonly #send: SendEvent;
  readonly #options: WriterOptions;
  readonly #id = randomId('resp', 16);
  readonly #meter = new ChatStreamUsage();
  readonly #calls = new Map<number, ToolCall>();
  #message: { readonly id: string; readonly index: number; text: string } | null = null;
  #reasoning = '';
  #usage: ChatUsage = {};
  #nextIndex = 0;
  #aliveAt = performance.now();

  constructor(send: SendEvent, options: WriterOptions) {
    this.#send = send;
    this.#options = options;
    this.#tell('created', { status: 'in_progress', output: [] });
  }

  chunk({ choices, usage }: ChatChunk): void {
    if (usage) this.#usage = usage;
    for (const choice of choices ?? []) this.delta(choice);
  }

  delta({ delta, message }: ChatChoice): void {
    const { reasoning_content, content, tool_calls } = delta ?? message ?? {};
    const calls = tool_calls ?? [];
    if (isText(reasoning_content) || calls.length > 0) this.alive();
    if (isText(reasoning_content)) this.#reasoning += reasoning_content;
    if (isText(content)) this.#takeText(content);
    for (const [position, piece] of calls.entries()) this.#takeCall(piece, position);
  }

  /** Thoughts and calls are told once they are complete; until then this is all that is heard. */
  alive(): void {
    const now = performance.now();
    if (now - this.#aliveAt < keepAliveMs) return;
    this.#aliveAt = now;
    this.#tell('in_progress', { status: 'in_progress' });
  }

  finish(): void {
    const calls = [...this.#calls].sort(([a], [b]) => a - b).map(([, call]) => call);
    const output = [
      ...(this.#reasoning ? [reasoningItem(this.#reasoning)] : []),
      ...(this.#message ? [messageItem(this.#message)] : []),
      ...calls.map((call) => callItem(call, this.#options)),
    ];
    for (const item of output) {
      const output_index = item.id === this.#message?.id ? this.#message.index : this.#nextIndex++;
      this.#send('response.output_item.done', { output_index, item });
    }
    this.#options.onUsage?.(this.#sample());
    this.#tell('completed', { status: 'completed', output, usage: responseUsage(this.#usage) });
  }

  fail(message: string): void {
    this.#tell('failed', { status: 'failed', error: { code: 'upstream_error', message } });
  }

  #tell(event: string, fields: object): void {
    this.#send(`response.${event}`, { response: { id: this.#id, ...fields } });
  }

  #takeText(delta: string): void {
    if (!this.#message) {
      this.#message = { id: randomId('msg'), index: this.#nextIndex++, text: '' };
      const item = { ...messageItem(this.#message), status: 'in_progress', content: [] };
      this.#send('response.output_item.added', { output_index: this.#message.index, item });
    }
    this.#message.text += delta;
    this.#meter.text();
    const { id: item_id, index: output_index } = this.#message;
    this.#send('response.output_text.delta', { item_id, output_index, content_index: 0, delta });
  }

  #takeCall({ index, id, function: piece }: CallPiece, position: number): void {
    const key = index ?? position;
    const call = this.#calls.get(key) ?? { id: '', name: '', arguments: '' };
    this.#calls.set(key, call);
    if (id) call.id = id;
    call.name += piece?.name ?? '';
    call.arguments += piece?.arguments ?? '';
  }

  #sample(): UsageSample {
    const usage = this.#usage;
    return this.#meter.finish({
      input: usage.prompt_tokens,
      cached: cachedTokens(usage),
      output: usage.completion_tokens,
      reasoning: usage.completion_tokens_details?.reasoning_tokens,
      textOnly: this.#message !== null && this.#calls.size === 0,
      hasReasoning: this.#reasoning !== '',
    });
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
