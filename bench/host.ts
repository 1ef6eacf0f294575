/**
 * What the pages of a project cost its host: the first answer, polls, and ten pages that follow an
 * agent at work. Run: node bench/host.ts [records …]
 */
import { once } from 'node:events';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { serve } from '#host/server';
import { GrownProject } from './grown-project.ts';
import { PlayedConversation } from './host/played-conversation.ts';

const sizes = process.argv.slice(2).map(Number);

for (const records of sizes.length > 0 ? sizes : [1, 1_000, 10_000]) {
  const turns = Math.min(2 * records, 2_000);
  await using project = await GrownProject.create({ records, turns, edits: records / 4 });
  console.log(`${records} records, ${turns} turns`);
  const open = async () => {
    const environment = { ...project.environment, SYLVENT_PORT: '0' };
    const host = await serve({ directory: project.directory, environment });
    // Reads the answer to its end, so that the measure covers the work for a first page and not
    // just the start of the server.
    await (await fetch(new URL('/api/state', host.url))).text();
    return host;
  };
  const first = await measure('open for the first time, and answer', open);
  await first.stop();
  const { studio, url, stop } = await measure('open again, and answer', open);
  const conversation = new PlayedConversation(2_000);
  // Replaces the conversation only after both openings were measured with the real one. From here
  // on the pages see 2,000 finished runs, however many turns the project has.
  Object.assign(studio.space, { conversation });
  const edit = (text: string) =>
    studio.space.research.updateCard(project.ids[0] as string, { patch: { content: text } });

  // A thread of its own keeps the requests and parsing of the pages out of the processor time and
  // pauses measured here, which are those of this thread.
  const pages = new Worker(new URL('./host/pages.ts', import.meta.url), { workerData: { url } });
  const ask = async () => {
    pages.postMessage('ask');
    // Listening after the post is early enough, since a message arrives only in a later turn of
    // the event loop. Answers carry no number, so only one question may be open at a time.
    await once(pages, 'message');
  };
  await measure('all for a new page', ask);
  for (const round of [1, 2, 3]) {
    console.log(`  (${round})`);
    await measure('nothing new', ask);
    await edit(`edit ${round}`);
    await measure('an edited card', ask);
    conversation.talk();
    await measure('a word of the agent', ask);
  }
  // From here on the worker polls without reporting back. The rounds below take at least 10
  // seconds by their own waits, so the work and the longest pause tell more than the total.
  pages.postMessage('poll');
  await measure('ten pages, an agent talks and writes', async () => {
    for (let round = 0; round < 200; round++) {
      conversation.talk();
      if (round % 20 === 0) await edit(`another ${round}`);
      await setTimeout(50);
    }
  });
  await pages.terminate();
  await stop();
}

/** Tells also how long the thread worked for it, and how long it was deaf to others at most. */
async function measure<Result>(name: string, task: () => Promise<Result>): Promise<Result> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const before = process.threadCpuUsage();
  const start = performance.now();
  const result = await task();
  const time = performance.now() - start;
  const { user, system } = process.threadCpuUsage(before);
  // Gives the monitor a chance to record a pause at the very end of the task. Time and processor
  // use were read before, so this wait is not in them.
  await setTimeout(5);
  delay.disable();
  // Processor time comes in microseconds and the delay in nanoseconds; both become milliseconds
  // here.
  const [total, work, pause] = [time, (user + system) / 1e3, delay.max / 1e6].map((value) =>
    `${value.toFixed(value < 10 ? 1 : 0)} ms`.padStart(9),
  );
  console.log(`  ${name.padEnd(36)}${total}, work${work}, longest pause${pause}`);
  return result;
}
