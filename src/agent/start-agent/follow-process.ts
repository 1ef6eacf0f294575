import type { FileHandle } from 'node:fs/promises';
import { type RunMonitorOptions, startRunMonitor } from '#agent/run-monitor';
import { splitLines } from '#base/split-lines';
import type { ProcessEnd } from './agent-process.ts';
import type { Dialogue } from './dialogue.ts';
import type { Run } from './run.ts';

type FromRun = 'agent' | 'tree' | 'onIoError' | 'terminate';

export interface FollowOptions extends Omit<RunMonitorOptions, FromRun> {
  readonly dialogue: Dialogue;
}

export interface ProcessOutcome {
  readonly end: ProcessEnd;
  /** What failed on the host's own side, if anything did: the program was ended for it. */
  readonly problem: unknown;
}

/** Accompanies the program of a run from its start until nothing is left of it. */
export async function followProcess(run: Run, options: FollowOptions): Promise<ProcessOutcome> {
  const { handle, agent } = run;
  const problems: unknown[] = [];
  const fail = (problem: unknown) => {
    problems.push(problem);
    agent.terminate();
  };
  // before anything else: what nobody reads is lost when the program exits
  const reading = [readLines(run, options.dialogue), readErrors(run)].map((task) =>
    task.catch(fail),
  );
  const end = await attend(run, { ...options, onIoError: fail }).catch(fail);
  handle.processAudit = await agent.drain();
  await Promise.all(reading);
  return { end: end ?? { exitCode: null, signal: null }, problem: problems[0] };
}

async function readLines({ agent, logs }: Run, dialogue: Dialogue): Promise<void> {
  for await (const line of splitLines(store(agent.output, logs.output))) {
    await dialogue.take(line);
  }
}

async function readErrors({ agent, logs }: Run): Promise<void> {
  for await (const chunk of agent.errorOutput) await logs.errors.appendFile(chunk);
}

/** Passes on what it has stored. */
async function* store(
  chunks: AsyncIterable<Uint8Array>,
  log: FileHandle,
): AsyncGenerator<Uint8Array> {
  for await (const chunk of chunks) {
    await log.appendFile(chunk);
    yield chunk;
  }
}

/** Tells the program what to do, and watches it until it exits. */
async function attend(
  { handle, agent }: Run,
  options: FollowOptions & Pick<RunMonitorOptions, 'onIoError'>,
): Promise<ProcessEnd> {
  const { guard, saveLive, dialogue } = options;
  const { tree } = agent;
  const alive = await tree?.refresh();
  handle.processAudit = agent.audit;
  if (tree && alive) await guard?.observe(tree.usage(alive));
  await saveLive();
  const terminate = () => agent.terminate();
  const stopMonitor = startRunMonitor({ ...options, agent: handle, tree, terminate });
  try {
    if (handle.cancelled) terminate();
    else dialogue.begin();
    return await agent.exited;
  } finally {
    stopMonitor();
  }
}
