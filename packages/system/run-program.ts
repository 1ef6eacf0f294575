import { type ChildProcess, spawn } from 'node:child_process';
import { Failure, messageOf } from '#base/failure';

export interface ProgramOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /**
   * Written to standard input, which is closed afterwards; without it there is none.
   * A program may start before its input is there.
   */
  input?: string | Uint8Array | Promise<string | Uint8Array>;
  /** Milliseconds until the program and everything it started are ended. */
  timeout?: number;
}

/** `E_PROGRAM`: it could not start or ended badly; `L_RESOURCE_LIMIT`: it ran or printed too long. */
export class ProgramFailure extends Failure {
  /** Null when the program never started or was ended from outside. */
  declare readonly exitCode: number | null;
  declare readonly stderr: string;
}

const errorTextLimit = 64 * 1024;
const graceTime = 5_000;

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
    if (size > maxBuffer) throw limitFailure(`${program} printed more than ${maxBuffer} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}

/**
 * What a program prints, as it prints it; fails after the last chunk when the program failed.
 * Whoever stops reading ends the program, and goes on once it is gone.
 */
export async function* streamProgram(
  program: string,
  args: readonly string[],
  { input, timeout, ...options }: ProgramOptions = {},
): AsyncGenerator<Buffer> {
  const child = startProgram(program, args, { ...options, hasInput: input !== undefined });
  const ended = waitForEnd(child);
  let timedOut = false;
  const timer = timeout
    ? setTimeout(() => {
        timedOut = true;
        endGroup(child);
      }, timeout)
    : undefined;
  timer?.unref();
  child.stdin?.on('error', () => {}); // a program may end without reading all of its input
  Promise.resolve(input).then(
    (data) => child.stdin?.end(data),
    () => endGroup(child),
  );
  try {
    if (child.stdout) yield* child.stdout;
    const { exitCode, stderr, error } = await ended;
    await input; // where this failed, the program was ended for it
    if (timedOut) throw limitFailure(`${program} ran longer than ${timeout} ms`);
    if (error || exitCode !== 0) {
      const message = stderr.trim() || error?.message || `${program} ended with ${exitCode}`;
      throw new ProgramFailure('E_PROGRAM', message, { exitCode, stderr, cause: error });
    }
  } finally {
    clearTimeout(timer);
    if (isRunning(child)) endGroup(child);
    await ended;
  }
}

function startProgram(
  program: string,
  args: readonly string[],
  { hasInput, ...options }: { cwd?: string; env?: NodeJS.ProcessEnv; hasInput: boolean },
): ChildProcess {
  try {
    return spawn(program, args, {
      ...options,
      stdio: [hasInput ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      windowsHide: true,
      detached: process.platform !== 'win32', // a group of its own, which can be ended as a whole
    });
  } catch (error) {
    const details = { exitCode: null, stderr: '', cause: error };
    throw new ProgramFailure('E_PROGRAM', messageOf(error), details); // too many arguments, say
  }
}

interface End {
  exitCode: number | null;
  stderr: string;
  error?: Error;
}

function waitForEnd(child: ChildProcess): Promise<End> {
  let stderr = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    if (stderr.length < errorTextLimit) stderr += text;
  });
  return new Promise((resolve) => {
    child.on('error', (error) => resolve({ exitCode: null, stderr, error }));
    child.once('close', (exitCode) => resolve({ exitCode, stderr }));
  });
}

function isRunning(child: ChildProcess): boolean {
  return child.pid !== undefined && child.exitCode === null && child.signalCode === null;
}

/** Asks first, so that the program can remove its lock files, and then insists. */
function endGroup(child: ChildProcess): void {
  signalGroup(child, 'SIGTERM');
  const timer = setTimeout(() => signalGroup(child, 'SIGKILL'), graceTime);
  child.once('close', () => clearTimeout(timer));
}

function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals): void {
  if (pid === undefined) return; // it never started
  try {
    if (process.platform === 'win32') {
      const end = spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { windowsHide: true });
      end.on('error', () => {});
    } else {
      process.kill(-pid, signal);
    }
  } catch {
    // the group is gone already
  }
}

function limitFailure(message: string): ProgramFailure {
  return new ProgramFailure('L_RESOURCE_LIMIT', message, { exitCode: null, stderr: '' });
}
