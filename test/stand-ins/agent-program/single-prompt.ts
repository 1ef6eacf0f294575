/*
 * Repeats the whole of stdin as a message, then plays the steps; an exit step ends it before
 * `turn.completed`.
 */
import { text } from 'node:stream/consumers';
import { playSteps } from './play-steps.ts';

const prompt = await text(process.stdin);
print({ type: 'item.completed', item: { type: 'agent_message', text: prompt } });
await playSteps();
print({ type: 'turn.completed', usage: { input_tokens: 1 } });

function print(event: object): void {
  process.stdout.write(`${JSON.stringify(event)}\n`);
}
