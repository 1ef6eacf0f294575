import { fork } from 'node:child_process';
import { resolve } from 'node:path';
import { type ProgramEnd, type ProgramOptions, signalGroup } from './stream-child.ts';

/** What this process sends. */
export interface Request {
  readonly id: number;
  readonly command?: Command;
  /** Null when it will never come. */
  readonly input?: string | Uint8Array | null;
  readonly step?: 'next' | 'return';
}

export interface Command extends Omit<ProgramOptions, 'input'> {
  readonly program: string;
  readonly args: readonly string[];
  readonly hasInput: boolean;
}

/** What the launcher answers: the number of the program's process once, and a result per step. */
export interface Answer {
  readonly id: number;
  readonly pid?: number;
  readonly result?: Result;
}

type Result = IteratorResult<Buffer, ProgramEnd>;

const smallProcess = 150 * 1024 * 1024;
let launcher: Launcher | undefined;

/**
 * The small process that starts programs for a large one; none until it is ready, or if it cannot
 * run. Linux copies the page tables of whoever starts a program and holds it up meanwhile: for
 * 13 ms at 250 MB, for 44 ms at 1 GB.
 */
export function findLauncher(): Launcher | undefined {
  if (process.platform !== 'linux' || process.memoryUsage.rss() < smallProcess) return undefined;
  launcher ??= new Launcher();
  return launcher.isReady ? launcher : undefined;
}

class Launcher {
  isReady = false;
  readonly #process = fork(new URL('./launcher-process.ts', import.meta.url), {
    serialization: 'advanced',
    execArgv: [],
    detached: true, // a terminal that ends this process leaves it the time to clean up
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  readonly #waiting = new Map<number, (result: Result) => void>();
  readonly #running = new Map<number, number>();
  #lastId = 0;

  constructor() {
    this.#process.unref();
    this.#process.channel?.unref();
    this.#process.once('message', () => {
      this.isReady = true;
    });
    this.#process.on('message', (answer: Answer) => this.#receive(answer));
    this.#process.on('error', () => {}); // it disconnects as well
    this.#process.once('disconnect', () => {
      if (this.isReady) launcher = undefined;
      for (const pid of this.#running.values()) signalGroup(pid, 'SIGTERM');
      this.#failWaiting();
    });
  }

  /** Does what `streamChild` does. */
  async *stream(
    program: string,
    args: readonly string[],
    { input, cwd = '', env = process.env, timeout }: ProgramOptions,
  ): AsyncGenerator<Buffer, ProgramEnd> {
    const id = ++this.#lastId;
    const place = { cwd: resolve(cwd), env: { ...env } }; // the launcher may have others
    const command = { program, args, ...place, timeout, hasInput: input !== undefined };
    const first = this.#ask({ id, command, step: 'next' });
    if (input !== undefined) {
      Promise.resolve(input)
        .catch(() => null)
        .then((data) => this.#process.send({ id, input: data }));
    }
    let result = await first;
    try {
      while (!result.done) {
        yield result.value;
        result = await this.#ask({ id, step: 'next' });
      }
      return result.value;
    } finally {
      if (!result.done) await this.#ask({ id, step: 'return' });
    }
  }

  #ask(request: Request): Promise<Result> {
    const { promise, resolve } = Promise.withResolvers<Result>();
    this.#waiting.set(request.id, resolve);
    this.#process.channel?.ref();
    if (this.#process.connected) this.#process.send(request);
    else this.#failWaiting();
    return promise;
  }

  #receive({ id, pid, result }: Answer): void {
    if (pid) this.#running.set(id, pid);
    if (!result) return;
    if (result.done) this.#running.delete(id);
    this.#waiting.get(id)?.(result);
    this.#waiting.delete(id);
    if (this.#waiting.size === 0) this.#process.channel?.unref();
  }

  #failWaiting(): void {
    const error = new Error('The process that started this program has ended');
    const result: Result = { done: true, value: { exitCode: null, stderr: '', error } };
    for (const id of this.#waiting.keys()) this.#receive({ id, result });
  }
}
