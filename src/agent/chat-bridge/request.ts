/*
 * Turns what the agent asks into a streaming Chat Completions body, and hands back beside it what
 * the answer is read with: tools that take free text, namespaces and the call ids already used.
 * The items of the conversation pass in order through one `ChatMessages`, whose list and image
 * flag are read after the last of them.
 */
import { isObject } from '#base/is-object';
import { ChatMessages, type ResponsesItem } from './messages.ts';
import { chatTools, type ResponsesTool } from './tools.ts';

/** What the agent asks of a model. */
export interface ResponsesRequest {
  readonly model?: string;
  readonly instructions?: string;
  readonly input?: readonly ResponsesItem[];
  readonly tools?: readonly ResponsesTool[];
  readonly max_output_tokens?: number | null;
}

export type ChatRequest = ReturnType<typeof chatRequest>;

/** The same for a service that speaks Chat Completions, and what its answer is read with. */
export function chatRequest(body: ResponsesRequest, { stripImages = false } = {}) {
  const { model, instructions, input = [], max_output_tokens } = body;
  const messages = new ChatMessages(instructions, { stripImages });
  for (const item of input) {
    if (!isObject(item)) throw new TypeError('An item of the conversation is no object.');
    messages.take(item);
  }
  const { tools, custom, namespaces } = chatTools(body.tools ?? []);
  const request = {
    model,
    messages: messages.all,
    stream: true,
    stream_options: { include_usage: true },
    ...(tools.length > 0 && { tools, tool_choice: 'auto' }),
    ...(max_output_tokens && { max_tokens: max_output_tokens }),
  };
  // Items without a `call_id` add nothing, and a call and its output that share one count once. A
  // new call that comes with an id from this set is given another by `callItem`.
  const callIds = new Set(input.flatMap(({ call_id }) => call_id ?? []));
  return { request, custom, namespaces, callIds, hasImages: messages.hasImages };
}
