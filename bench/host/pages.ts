/** Pages of a browser, which has processors of its own. */
import { setTimeout } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import type { ChangedState, StateAnswer } from '#api/state';

type Known = Pick<ChangedState, 'tag' | 'revisions'>;

const { url } = workerData as { url: string };
/**
 * What the last `ask` command learned; each polling page starts from it and then keeps a state of
 * its own.
 */
let known: Known | null = null;

parentPort?.on('message', async (command: 'ask' | 'poll') => {
  // The pages are not awaited, as they poll until the thread is terminated.
  if (command === 'poll') for (let page = 0; page < 10; page++) open(page);
  else {
    known = await ask(known);
    parentPort?.postMessage('answered');
  }
});

async function open(page: number): Promise<void> {
  const stream = await fetch(new URL('/api/chat/stream', url));
  // Takes in the events and drops them, so that the stream does not back up. It is not awaited, or
  // a stream that stays open would hold up the polls.
  stream.body?.pipeTo(new WritableStream());
  // Spreads the ten pages over the three seconds between polls: the last starts after 2.7 seconds.
  await setTimeout(page * 300);
  for (let state = known; ; await setTimeout(3000)) state = await ask(state);
}

/** Returns the state that the page has then. */
async function ask(state: Known | null): Promise<Known> {
  const query = new URLSearchParams(state ? { known: state.tag, ...state.revisions } : {});
  const response = await fetch(new URL(`/api/state?${query}`, url));
  const answer = (await response.json()) as StateAnswer;
  if ('unchanged' in answer) return state as Known;
  const { tag, revisions } = answer;
  return { tag, revisions };
}
