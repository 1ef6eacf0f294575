/*
 * Reads a chat answer chunk by chunk and tells it as Responses events. Text goes out as it
 * arrives, while thoughts, calls and usage are gathered in fields until `finish` sends the
 * complete items and the closing event; `fail` closes with an error instead. Creating a writer
 * already sends the first event, so `send` must be ready by then.
 */
import { ChatStreamUsage, type UsageSample } from '#rules/models/reply-usage';
import { CallList } from './call-list.ts';
import type { ChatChoice, ChatChunk, ChatDelta, ChatUsage } from './chat-chunk.ts';
import {
  type CallNames,
  cachedTokens,
  callItem,
  messageItem,
  randomId,
  reasoningItem,
  responseUsage,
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
  readonly #calls = new CallList();
  /**
   * Null until the first text that is not empty. Its id and index then stay, so that the deltas
   * and the finished item name the same message.
   */
  #message: { readonly id: string; readonly index: number; text: string } | null = null;
  #reasoning = '';
  #usage: ChatUsage = {};
  /**
   * Counts items in the order in which they are first told, which can differ from their order in
   * the final output.
   */
  #nextIndex = 0;
  /**
   * Only `alive` moves this on. Text deltas do not, so a sign of life can follow closely after
   * text.
   */
  #aliveAt = performance.now();

  constructor(send: SendEvent, options: WriterOptions) {
    this.#send = send;
    this.#options = options;
    this.#tell('created', { status: 'in_progress', output: [] });
  }

  chunk({ choices, usage }: ChatChunk): void {
    // The latest usage replaces the one before; nothing is summed. It can come in a chunk whose
    // list of choices is empty.
    if (usage) this.#usage = usage;
    if (!choices?.length) this.alive();
    for (const choice of choices ?? []) this.delta(choice);
  }

  delta({ delta, message }: ChatChoice): void {
    // A service that does not stream puts the whole answer in `message`. With neither field,
    // nothing is gathered and only `alive` runs.
    const { reasoning_content, content, tool_calls } = delta ?? message ?? {};
    if (typeof reasoning_content === 'string') this.#reasoning += reasoning_content;
    // The position within this chunk goes along for pieces that may lack an index of their own.
    for (const [position, piece] of (tool_calls ?? []).entries()) this.#calls.take(piece, position);
    const text = spokenText(content);
    if (text) this.#takeText(text);
    else this.alive();
  }

  /** Thoughts and calls are told once they are complete; until then this is all that is heard. */
  alive(): void {
    const now = performance.now();
    if (now - this.#aliveAt < keepAliveMs) return;
    this.#aliveAt = now;
    this.#tell('in_progress', { status: 'in_progress' });
  }

  finish(): void {
    const output = [
      ...(this.#reasoning ? [reasoningItem(this.#reasoning)] : []),
      ...(this.#message ? [messageItem(this.#message)] : []),
      ...this.#calls.inOrder().map((call) => callItem(call, this.#options)),
    ];
    for (const item of output) {
      // The message keeps the index it was announced with; the others take the next free one. With
      // text told at 0, thoughts get 1 and the first call 2.
      const output_index = item.id === this.#message?.id ? this.#message.index : this.#nextIndex++;
      this.#send('response.output_item.done', { output_index, item });
    }
    this.#options.onUsage?.(this.#sample());
    this.#tell('completed', { status: 'completed', output, usage: responseUsage(this.#usage) });
  }

  /**
   * Sends neither finished items nor usage, so whatever was gathered stays untold.
   */
  fail(message: string): void {
    this.#tell('failed', { status: 'failed', error: { code: 'upstream_error', message } });
  }

  #tell(event: string, fields: object): void {
    this.#send(`response.${event}`, { response: { id: this.#id, ...fields } });
  }

  #takeText(delta: string): void {
    if (!this.#message) {
      this.#message = { id: randomId('msg'), index: this.#nextIndex++, text: '' };
      // `messageItem` describes a finished message, so status and content must be overwritten
      // after the spread.
      const item = { ...messageItem(this.#message), status: 'in_progress', content: [] };
      this.#send('response.output_item.added', { output_index: this.#message.index, item });
    }
    this.#message.text += delta;
    this.#meter.text();
    const { id: item_id, index: output_index } = this.#message;
    this.#send('response.output_text.delta', { item_id, output_index, content_index: 0, delta });
  }

  #sample(): UsageSample {
    const usage = this.#usage;
    // Figures that the service left out stay missing here, whereas `responseUsage` tells the agent
    // 0.
    return this.#meter.finish({
      input: usage.prompt_tokens,
      cached: cachedTokens(usage),
      output: usage.completion_tokens,
      reasoning: usage.completion_tokens_details?.reasoning_tokens,
      textOnly: this.#message !== null && this.#calls.isEmpty,
      hasReasoning: this.#reasoning !== '',
    });
  }
}

/** Services that write in parts put their thoughts among them. */
function spokenText(content: ChatDelta['content']): string {
  // A thinking part followed by a text part "好" gives "好"; null or missing content gives an empty
  // string.
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  return content.map((part) => (part?.type === 'text' ? part.text : '')).join('');
}
