/*
 * Turns the agent's flat list of items into chat messages, where one assistant message carries
 * text, reasoning and tool calls together. Items go through `take` in conversation order, because
 * each may join the last message or depend on what came before. Reasoning waits in a field until
 * the next reply or call picks it up. Instructions gather apart from the messages and are joined
 * in front when `all` is read.
 */
import { parseObject } from '#base/parse-object';
import { type Content, textOf, type UserContent, userContentOf } from './content.ts';
import { unpackReasoning } from './reasoning.ts';
import { flatName } from './tools.ts';

/** One item of a conversation, as the agent sends it. */
export interface ResponsesItem {
  readonly type?: string;
  readonly role?: string;
  readonly content?: Content;
  readonly encrypted_content?: string | null;
  readonly call_id?: string;
  readonly namespace?: string;
  readonly name?: string;
  readonly arguments?: string;
  readonly input?: string;
  readonly output?: Content | { readonly content: Content };
}

export interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant' | 'tool';
  content: UserContent | null;
  reasoning_content?: string;
  tool_calls?: ChatCall[];
  readonly tool_call_id?: string | undefined;
}

interface ChatCall {
  readonly id: string | undefined;
  readonly type: 'function';
  readonly function: { readonly name: string; readonly arguments: string };
}

/** Writes a conversation of the agent down as the messages of a chat. */
export class ChatMessages {
  hasImages = false;
  readonly #system: string[];
  readonly #messages: ChatMessage[] = [];
  readonly #stripImages: boolean;
  #reasoning = '';
  /**
   * Set by the first user message or tool call. Until then, instructions still join the system
   * message.
   */
  #hasStarted = false;

  constructor(instructions: string | undefined, { stripImages }: { stripImages: boolean }) {
    this.#system = instructions ? [instructions] : [];
    this.#stripImages = stripImages;
  }

  get all(): readonly ChatMessage[] {
    const content = this.#system.join('\n\n');
    // Without any instructions there is no system message at all, rather than an empty one.
    return content ? [{ role: 'system', content }, ...this.#messages] : this.#messages;
  }

  take(item: ResponsesItem): void {
    // An item with a role but no type is a message. Types not named below are passed over
    // silently.
    const type = item.type ?? (item.role && 'message');
    if (type === 'message') this.#takeMessage(item);
    // A later item replaces reasoning that still waits. One from another service unpacks to an
    // empty text and so clears it.
    if (type === 'reasoning') this.#reasoning = unpackReasoning(item.encrypted_content);
    if (type === 'function_call') this.#takeCall(item, readableInput(item.arguments));
    if (type === 'custom_tool_call') {
      // A custom tool takes free text, but chat arguments must be JSON, so the text is wrapped:
      // `ls` becomes `{"input":"ls"}`.
      this.#takeCall(item, JSON.stringify({ input: item.input ?? '' }));
    }
    if (type === 'function_call_output' || type === 'custom_tool_call_output') {
      this.#takeOutput(item);
    }
  }

  #takeMessage({ role, content = '' }: ResponsesItem): void {
    if (role === 'assistant') this.#takeReply(textOf(content));
    else if (role === 'developer' || role === 'system') this.#takeInstructions(textOf(content));
    else {
      const said = userContentOf(content, { stripImages: this.#stripImages });
      this.hasImages ||= said.hasImages;
      this.#hasStarted = true;
      this.#messages.push({ role: 'user', content: said.content });
    }
  }

  /** Many services take a system message at the beginning only. */
  #takeInstructions(text: string): void {
    if (!this.#hasStarted) this.#system.push(text);
    else this.#messages.push({ role: 'user', content: `<developer>\n${text}\n</developer>` });
  }

  #takeReply(text: string): void {
    const last = this.#messages.at(-1);
    // A reply that already has tool calls is closed, since text added to it would seem to have
    // been said before them.
    const isOpen = last?.role === 'assistant' && !last.tool_calls;
    const message = isOpen ? last : this.#openReply();
    // `filter` drops null and empty texts, so "Let me" and "look." give two lines, and nothing but
    // empty texts gives null.
    message.content = [message.content, text].filter(Boolean).join('\n') || null;
    this.#attachReasoning(message);
  }

  #takeCall({ call_id, namespace, name = '' }: ResponsesItem, input: string): void {
    this.#hasStarted = true;
    const last = this.#messages.at(-1);
    // Unlike text, a call joins the last assistant message even if that has calls already, so
    // parallel calls share one message.
    const message = last?.role === 'assistant' ? last : this.#openReply();
    this.#attachReasoning(message);
    message.tool_calls ??= [];
    message.tool_calls.push({
      id: call_id,
      type: 'function',
      function: { name: flatName({ namespace, name }), arguments: input },
    });
  }

  #takeOutput({ call_id, output = '' }: ResponsesItem): void {
    // The output may be a text, a list of parts, or an object that wraps either in `content`.
    const content = typeof output === 'object' && 'content' in output ? output.content : output;
    this.#messages.push({ role: 'tool', tool_call_id: call_id, content: textOf(content) });
  }

  /** Some services refuse an empty text where there is none. */
  #openReply(): ChatMessage {
    const message: ChatMessage = { role: 'assistant', content: null };
    this.#messages.push(message);
    return message;
  }

  /** Services that think want to see what they thought before they called a tool. */
  #attachReasoning(message: ChatMessage): void {
    if (this.#reasoning) message.reasoning_content = this.#reasoning;
    // Cleared once attached, so that the next message does not repeat it. A second call in the
    // same message finds nothing waiting and leaves the first reasoning in place.
    this.#reasoning = '';
  }
}

/** Many services refuse a whole conversation for one call in it that is no JSON. */
function readableInput(text = ''): string {
  // The call itself stays, with `{}` for arguments, so that the output which follows still has a
  // call to refer to.
  return parseObject(text) ? text : '{}';
}
