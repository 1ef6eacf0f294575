/*
 * Turns the steps of a reply into server-sent events of the chat completions form. `step` comes
 * once for each step and `end` last, since the finish reason depends on the calls counted by then.
 * That count belongs to one reply, so another reply needs a new form.
 */
import type { ReplyForm } from './steps.ts';

export function chatForm(): ReplyForm {
  let calls = 0;
  return {
    *step(step) {
      if (step.kind === 'raw') yield step.text;
      if (step.kind === 'text') yield* step.pieces.map((content) => delta({ content }));
      if (step.kind === 'reasoning') {
        yield* step.pieces.map((reasoning_content) => delta({ reasoning_content }));
      }
      if (step.kind === 'call' || step.kind === 'shell') {
        const { name, input } =
          step.kind === 'call'
            ? { name: step.tool, input: step.input }
            : { name: 'exec_command', input: { cmd: step.command } };
        const index = calls++;
        const text = JSON.stringify(input);
        // The arguments come in two parts, which the client joins by `index`: `{"cmd":"ls"}` has
        // 12 characters and is cut into `{"cmd"` and `:"ls"}`.
        const half = text.length >> 1;
        const start = { name, arguments: text.slice(0, half) };
        yield delta({
          tool_calls: [{ index, id: `call_${crypto.randomUUID()}`, function: start }],
        });
        yield delta({ tool_calls: [{ index, function: { arguments: text.slice(half) } }] });
      }
    },
    *end() {
      yield chunk({
        choices: [{ index: 0, delta: {}, finish_reason: calls ? 'tool_calls' : 'stop' }],
      });
      const usage = {
        prompt_tokens: 100,
        prompt_tokens_details: { cached_tokens: 40 },
        completion_tokens: 10,
        total_tokens: 110,
      };
      yield chunk({ choices: [], usage });
      yield 'data: [DONE]\n\n';
    },
  };
}

function delta(fields: object): string {
  return chunk({ choices: [{ index: 0, delta: fields }] });
}

function chunk(fields: object): string {
  return `data: ${JSON.stringify({ object: 'chat.completion.chunk', ...fields })}\n\n`;
}
