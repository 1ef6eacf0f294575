import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ProcessAudit } from '#agent/agent-run';
import { codeOf } from '#base/failure';
import { ProcessTree } from '#core/process-tree';
import { runProgram } from '#system/run-program';
import { signalGroup } from '#system/run-program/stream-child';
import { hideSecret } from './hide-secret.ts';

export interface AgentProgram {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env: NodeJS.ProcessEnv;
}

export interface ProcessEnd {
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
}

const leaveMs = 2000;
const killMs = 5000;
const searchMs = 1000;
const idleMs = 1000;

/** The program of an agent with everything that it starts, which is ended as a whole. */
export class AgentProcess {
  /** Null when it could not start. */
  readonly pid: number | null;
  /** None on Windows. */
  readonly tree: ProcessTree | null;
  /** Fails when it could not start. */
  readonly exited: Promise<ProcessEnd>;
  /** Whether its work is done and it was asked to exit. */
  isLeaving = false;
  readonly #child: ChildProcess | undefined;
  /** Services quote it when they refuse it, and the program repeats them. */
  readonly #key: string | undefined;
  #isOver = false;
  #leaveTimer?: NodeJS.Timeout;
  #killTimer?: NodeJS.Timeout;

  constructor(program: AgentProgram) {
    const { child, exited } = start(program);
    this.#child = child;
    this.#key = program.env.SYLVENT_API_KEY;
    this.exited = exited;
    exited.catch(() => {}); // whoever waits for it hears of it, be it later
    this.pid = child?.pid ?? null;
    this.tree = this.pid && process.platform !== 'win32' ? new ProcessTree(this.pid) : null;
  }

  /** To be read from the start: what nobody reads is lost when the program exits. */
  get output(): AsyncIterable<Uint8Array> {
    return hideSecret(read(this.#child?.stdout), this.#key);
  }

  get errorOutput(): AsyncIterable<Uint8Array> {
    return hideSecret(read(this.#child?.stderr), this.#key);
  }

  write(text: string): void {
    const input = this.#child?.stdin;
    if (input?.writable) input.write(text);
  }

  closeInput(): void {
    this.#child?.stdin?.end();
  }

  /** Has it exit by itself, and ends it when it does not. */
  async leave(): Promise<void> {
    if (this.isLeaving) return;
    this.isLeaving = true;
    this.#leaveTimer = setTimeout(() => this.terminate(), leaveMs).unref();
    await this.tree?.refresh(); // what it leaves behind is not found any more once it is gone
    this.closeInput();
  }

  /** Asks everything to end, and insists some seconds later. */
  terminate(): void {
    if (!this.pid || this.#isOver) return; // its id may be another's by now
    this.#signal('SIGTERM');
    this.#killTimer ??= setTimeout(() => this.#signal('SIGKILL'), killMs).unref();
  }

  /** What is known of its processes. */
  get audit(): ProcessAudit | null {
    if (this.tree) return this.tree.receipt();
    return this.pid ? { observed: [], note: noTreeNote } : null;
  }

  /** Ends whatever is left, and says what would not end. */
  async drain(): Promise<ProcessAudit | null> {
    clearTimeout(this.#leaveTimer);
    const { tree } = this;
    if (tree) signalGroup(tree.pid, 'SIGTERM'); // reaches also what was never seen
    const audit = (await tree?.drain()) ?? this.audit;
    clearTimeout(this.#killTimer);
    this.#isOver = true;
    closeOnceIdle(this.#child?.stdout);
    closeOnceIdle(this.#child?.stderr);
    return audit;
  }

  async #signal(name: NodeJS.Signals): Promise<void> {
    const child = this.#child;
    if (this.tree) {
      const isTold = this.tree.signal(name); // where memory is short, finding them can take long
      await Promise.race([isTold, sleep(searchMs, null, { ref: false })]);
      signalGroup(this.tree.pid, name);
    } else if (child?.exitCode === null && child.signalCode === null) {
      const end = runProgram('taskkill', ['/PID', `${child.pid}`, '/T', '/F']);
      await end.catch(() => child.kill());
    }
  }
}

const noTreeNote = 'Windows 上不做运行中的进程观察，停止时用 taskkill /T 结束整棵进程树。';

function start({ command, args, cwd, env }: AgentProgram) {
  try {
    const child = spawn(command, args, {
      cwd,
      env,
      stdio: 'pipe',
      windowsHide: true,
      detached: process.platform !== 'win32', // a group of its own, which can be ended as a whole
    });
    const exited = once(child, 'exit').then(([exitCode, signal]): ProcessEnd => {
      return { exitCode, signal };
    });
    child.on('error', () => {}); // `exited` tells of it
    child.stdin?.on('error', () => {}); // it may end without reading everything
    return { child, exited };
  } catch (error) {
    return { exited: Promise.reject(error) }; // some failures come at once, others later
  }
}

async function* read(pipe: Readable | null | undefined): AsyncGenerator<Uint8Array> {
  try {
    if (pipe) yield* pipe;
  } catch (error) {
    if (codeOf(error) !== 'ERR_STREAM_PREMATURE_CLOSE') throw error; // closed by us, see below
  }
}

/** A daemon that was started with the program's own pipes would keep them open for ever. */
function closeOnceIdle(pipe: Readable | null | undefined): void {
  if (!pipe || pipe.closed) return;
  const timer = setInterval(() => pipe.readableLength === 0 && pipe.destroy(), idleMs).unref();
  pipe.once('close', () => clearInterval(timer));
}
