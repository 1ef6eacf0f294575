// Starts programs for a larger process, and ends them when that one is gone.
import type { ChildProcess } from 'node:child_process';
import type { Answer, Command, Request } from './launcher.ts';
import { endGroup, streamChild } from './stream-child.ts';

interface Program {
  readonly output: ReturnType<typeof streamChild>;
  readonly input?: PromiseWithResolvers<string | Uint8Array>;
  child?: ChildProcess;
}

const programs = new Map<number, Program>();

process.on('message', async ({ id, command, input, step }: Request) => {
  if (command) programs.set(id, start(id, command));
  const program = programs.get(id);
  if (!program) return; // it ended before its input came
  if (input === null) endGroup(program.child);
  else if (input !== undefined) program.input?.resolve(input);
  if (!step) return;
  const result = await program.output[step](undefined as never); // a stopped one returns nothing
  if (result.done) programs.delete(id);
  answer({ id, result });
});

process.on('disconnect', () => {
  for (const { child } of programs.values()) endGroup(child);
});

answer({ id: 0 }); // from now on it can be used

function start(id: number, { program, args, hasInput, ...options }: Command): Program {
  const input = hasInput ? Promise.withResolvers<string | Uint8Array>() : undefined;
  const onStart = (child: ChildProcess) => {
    started.child = child;
    answer({ id, pid: child.pid });
  };
  const output = streamChild(program, args, { ...options, input: input?.promise, onStart });
  const started: Program = { output, input };
  return started;
}

function answer(message: Answer): void {
  if (process.connected) process.send?.(message);
}
