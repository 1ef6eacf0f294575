/*
 * Writes the steps of a reply as server-sent events of the Responses form. A text, a reasoning or
 * a call becomes an item that is announced, filled by its deltas and then finished. `output`
 * gathers the finished items, gives the next one its index, and goes out whole in the closing
 * event, so a form serves a single reply.
 */
import type { ModelRequest, ModelStep, ReplyForm } from './steps.ts';

export function responsesForm(): ReplyForm {
  const id = `resp_${crypto.randomUUID()}`;
  const output: object[] = [];

  /** `empty` is what the item lacks before its pieces have come. */
  function* add(item: object, { empty = {}, deltas = [] as string[] } = {}): Iterable<string> {
    const output_index = output.length;
    const whole = { id: `item_${crypto.randomUUID()}`, ...item };
    // `empty` is spread last so that it hides the finished content: a message is announced with
    // `content: []` and has its text in the event that ends it.
    yield event('response.output_item.added', { output_index, item: { ...whole, ...empty } });
    yield* deltas;
    yield event('response.output_item.done', { output_index, item: whole });
    // Added only now, because until then `output.length` is the index of the item being written,
    // which the deltas of a text carry as well.
    output.push(whole);
  }

  return {
    *step(step, request) {
      if (output.length === 0) yield event('response.created', { response: { id } });
      if (step.kind === 'raw') yield step.text;
      if (step.kind === 'text') {
        const text = step.pieces.join('');
        const content = [{ type: 'output_text', text, annotations: [] }];
        const deltas = step.pieces.map((delta) =>
          event('response.output_text.delta', { output_index: output.length, delta }),
        );
        const message = { type: 'message', role: 'assistant', content, phase: step.phase };
        yield* add(message, { empty: { content: [] }, deltas });
      }
      if (step.kind === 'reasoning') {
        const summary = [{ type: 'summary_text', text: step.pieces.join('') }];
        const deltas = step.pieces.map((delta) =>
          event('response.reasoning_summary_text.delta', { summary_index: 0, delta }),
        );
        yield* add({ type: 'reasoning', summary }, { empty: { summary: [] }, deltas });
      }
      const call = toolCall(step, request);
      if (call)
        yield* add({ type: 'function_call', call_id: `call_${crypto.randomUUID()}`, ...call });
    },
    *end() {
      const usage = {
        input_tokens: 100,
        input_tokens_details: { cached_tokens: 40 },
        output_tokens: 10,
        output_tokens_details: { reasoning_tokens: 0 },
        total_tokens: 110,
      };
      yield event('response.completed', { response: { id, output, usage } });
    },
  };
}

function event(type: string, fields: object): string {
  return `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
}

/** Tools of a server stand in a namespace of its own. */
function toolCall(step: ModelStep, { body }: ModelRequest) {
  if (step.kind === 'shell') {
    const { command } = step;
    const names = (body.tools as { name?: string }[]).map(({ name }) => name);
    // The two tools take the command differently: as one string, or as a list of arguments that
    // starts bash.
    return names.includes('exec_command')
      ? { name: 'exec_command', arguments: JSON.stringify({ cmd: command }) }
      : { name: 'shell', arguments: JSON.stringify({ command: ['bash', '-c', command] }) };
  }
  if (step.kind !== 'call') return null;
  // `mcp__canvas__create_card` gives the namespace `mcp__canvas` and the name `create_card`.
  // `exec_command` has no double underscore, does not match, and is sent under its whole name
  // without a namespace.
  const [, namespace, name] = /^((?:mcp__)?.+?)__(.+)$/.exec(step.tool) ?? [];
  const given = typeof step.input === 'function' ? step.input(body) : step.input;
  const input = { arguments: JSON.stringify(given) };
  return namespace ? { namespace, name, ...input } : { name: step.tool, ...input };
}
