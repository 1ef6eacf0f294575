/*
 * Plays an agent's side of a conversation in JSON lines: requests come in on stdin, and replies
 * and notices go out on stdout. A turn is answered at once, then the scripted steps run, and
 * `turn/completed` follows when they have ended.
 */
import { createInterface } from 'node:readline';
import { playSteps } from './play-steps.ts';

let commands = 0;

for await (const line of createInterface(process.stdin)) {
  const { id, method } = JSON.parse(line);
  if (method === 'initialize') print({ id, result: {} });
  if (method === 'thread/start') print({ id, result: { thread: { id: 'thread' } } });
  if (method === 'turn/start') {
    print({ id, result: { turn: { id: 'turn' } } });
    // Not awaited, so that the loop goes on reading and answering lines while a step pauses.
    playSteps(printCommand).then(() => notify('turn/completed', { turn: { status: 'completed' } }));
  }
}

function printCommand(pieces: Iterable<string>): void {
  const item = { type: 'commandExecution', id: `command-${commands++}`, command: 'print' };
  notify('item/started', { item: { ...item, status: 'inProgress' } });
  let aggregatedOutput = '';
  for (const delta of pieces) {
    // Checked before the piece is added, so the total may pass the limit by part of one piece.
    if (aggregatedOutput.length < 1_000_000) aggregatedOutput += delta; // Codex keeps no more either
    notify('item/commandExecution/outputDelta', { itemId: item.id, delta });
  }
  notify('item/completed', {
    item: { ...item, status: 'completed', exitCode: 0, aggregatedOutput },
  });
}

function notify(method: string, params: object): void {
  print({ method, params: { threadId: 'thread', ...params } });
}

function print(message: object): void {
  process.stdout.write(`${JSON.stringify(message)}\n`);
}
