import { type ChildProcess, spawn } from 'node:child_process';
import { Failure } from '#base/failure';

export interface ProgramOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Written to standard input, which is closed afterwards; without it there is none. */
  input?: string | Uint8Array;
  /** Milliseconds until the program and everything it started are ended. */
  timeout?: number;
}

/** `E_PROGRAM`: it could not start or ended badly; `L_RESOURCE_LIMIT`: it ran or printed too long. */
export class ProgramFailure extends Failure {
  declare readonly exitCode: number | null;
  declare readonly stderr: string;
}

const errorTextLimit = 64 * 1024;

/** Runs a program to its end, without a shell, and returns what it printed. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { maxBuffer = 16 * 1024 * 1024, ...options }: ProgramOptions & { maxBuffer?: number } = {},
): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of streamProgram(program, args, options)) {
    size += chunk.length;
    if (size > maxBuffer) {
      throw new ProgramFailure(
        'L_RESOURCE_LIMIT',
        `${program} printed more than ${maxBuffer} bytes`,
      );
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/**
 * What a program prints, as it prints it; fails after the last chunk when the program failed.
 * Whoever stops reading ends the program.
 */
export async function* streamProgram(
  program: string,
  args: readonly string[],
  { cwd, env, input, timeout }: ProgramOptions = {},
): AsyncGenerator<Buffer> {
  const child = spawn(program, args, {
    cwd,
    env,
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    windowsHide: true,
    detached: process.platform !== 'win32', // a group of its own, which can be ended as a whole
  });
  const ended = waitForEnd(child);
  let timedOut = false;
  const timer = timeout
    ? setTimeout(() => {
        timedOut = true;
        endGroup(child);
      }, timeout)
    : undefined;
  timer?.unref();
  let stderr = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    if (stderr.length < errorTextLimit) stderr += text;
  });
  child.stdin?.on('error', () => {}); // a program may end without reading all of its input
  child.stdin?.end(input);
  try {
    yield* child.stdout as AsyncIterable<Buffer>;
    const { exitCode, error } = await ended;
    if (timedOut) {
      throw new ProgramFailure('L_RESOURCE_LIMIT', `${program} ran longer than ${timeout} ms`);
    }
    if (error || exitCode !== 0) {
      const message = stderr.trim() || error?.message || `${program} ended with ${exitCode}`;
      throw new ProgramFailure('E_PROGRAM', message, { exitCode, stderr, cause: error });
    }
  } finally {
    clearTimeout(timer);
    if (child.exitCode === null && child.signalCode === null) endGroup(child);
  }
}

function waitForEnd(child: ChildProcess): Promise<{ exitCode: number | null; error?: Error }> {
  return new Promise((resolve) => {
    child.once('error', (error) => resolve({ exitCode: null, error }));
    child.once('close', (exitCode) => resolve({ exitCode }));
  });
}

function endGroup(child: ChildProcess): void {
  if (child.pid === undefined) return; // it never started
  try {
    if (process.platform === 'win32') {
      spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true });
    } else {
      process.kill(-child.pid, 'SIGKILL');
    }
  } catch {
    // the group is gone already
  }
}
