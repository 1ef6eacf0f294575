import { type ChildProcess, spawn } from 'node:child_process';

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

export interface ProgramEnd {
  /** Null when the program never started or was ended from outside. */
  exitCode: number | null;
  stderr: string;
  /** Why it could not start. */
  error?: Error;
  timedOut?: boolean;
}

const errorTextLimit = 64 * 1024;
const graceTime = 5_000;

/** Yields what a program prints, and returns how it ended. */
export async function* streamChild(
  program: string,
  args: readonly string[],
  { input, timeout, onStart, ...options }: ProgramOptions & { onStart?(child: ChildProcess): void },
): AsyncGenerator<Buffer, ProgramEnd> {
  let child: ChildProcess;
  try {
    child = spawn(program, args, {
      ...options,
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      windowsHide: true,
      detached: process.platform !== 'win32', // a group of its own, which can be ended as a whole
    });
  } catch (error) {
    return { exitCode: null, stderr: '', error: error as Error }; // too many arguments, say
  }
  onStart?.(child);
  let hasEnded = false;
  const ended = waitForEnd(child).finally(() => {
    hasEnded = true;
  });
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
    return { ...(await ended), timedOut };
  } finally {
    clearTimeout(timer);
    if (!hasEnded) endGroup(child);
    await ended;
  }
}

function waitForEnd(child: ChildProcess): Promise<ProgramEnd> {
  let stderr = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    if (stderr.length < errorTextLimit) stderr += text;
  });
  return new Promise((resolve) => {
    child.on('error', (error) => resolve({ exitCode: null, stderr, error }));
    child.once('close', (exitCode) => resolve({ exitCode, stderr }));
  });
}

/** Asks first, so that the program can remove its lock files, and then insists. */
export function endGroup(child?: ChildProcess): void {
  signalGroup(child?.pid, 'SIGTERM');
  const timer = setTimeout(() => signalGroup(child?.pid, 'SIGKILL'), graceTime);
  child?.once('close', () => clearTimeout(timer));
}

export function signalGroup(pid: number | undefined, signal: NodeJS.Signals): void {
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
