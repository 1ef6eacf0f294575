import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { childEnvironment } from '#agent/child-environment';
import { cliCommand } from '#agent/codex/program';
import type { LoginView } from '#api/connection';
import { messageOf } from '#base/failure';
import type { Environment } from '#config/user-paths';
import { isMissingProgram } from '#models/codex-cli';
import { runProgram } from '#system/run-program';
import { explainFailure, findInvitation } from './login-output.ts';

interface LoginRunOptions {
  readonly environment: Environment;
  readonly device: boolean;
  /** The end of the sign-in before, which may hold the port that this one needs. */
  readonly after?: Promise<void>;
  /** Somebody signed in. */
  readonly onDone: () => void;
}

const showMs = 900;
const loginMs = 15 * 60_000;
const tooLate = '15 分钟内没有完成登录，已停止。';
const lastWordsMs = 300;
const killMs = 400;
const stopMs = 1500;
const outputLimit = 20_000;

/** One try to sign in with Codex. */
export class LoginRun {
  view: LoginView;
  readonly #shown = Promise.withResolvers<void>();
  readonly #ended: Promise<void>;
  #child: ChildProcess | undefined;
  #output = '';

  constructor(options: LoginRunOptions) {
    this.view = {
      status: 'waiting',
      method: options.device ? 'device' : 'browser',
      url: null,
      code: null,
      error: null,
      startedAt: new Date().toISOString(),
      finishedAt: null,
    };
    this.#ended = this.#run(options);
  }

  /** Settles when the user can go on, or when there is nothing to wait for any more. */
  get shown(): Promise<void> {
    return this.#shown.promise;
  }

  cancel(reason = '已取消登录。'): void {
    if (this.#child && this.view.status === 'waiting') endProcess(this.#child);
    this.#finish('cancelled', reason);
  }

  /** Waits until the program has ended, or would not end. */
  async stop(reason?: string): Promise<void> {
    this.cancel(reason);
    await Promise.race([this.#ended, sleep(stopMs, undefined, { ref: false })]);
  }

  async #run({ environment, after, onDone }: LoginRunOptions): Promise<void> {
    await after;
    const showTimer = setTimeout(this.#shown.resolve, showMs).unref();
    const endTimer = setTimeout(() => this.cancel(tooLate), loginMs).unref();
    try {
      const end = await this.#signIn(environment);
      if (end !== 0) return this.#finish('failed', explainFailure(this.#output, end));
      this.#finish('done');
      onDone();
    } catch (error) {
      const isMissing = isMissingProgram(error);
      this.#finish('failed', isMissing ? '没有找到 Codex CLI。' : messageOf(error));
    } finally {
      clearTimeout(showTimer);
      clearTimeout(endTimer);
    }
  }

  /** Returns the exit code of Codex, or the signal that ended it. */
  async #signIn(environment: Environment): Promise<unknown> {
    const { command, prefix } = cliCommand(environment);
    const env = await childEnvironment(environment);
    if (this.view.status !== 'waiting') return null;
    const mode = this.view.method === 'device' ? ['--device-auth'] : [];
    const child = spawn(command, [...prefix, 'login', ...mode], {
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    this.#child = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => this.#read(text));
    }
    const closed = new Promise((resolve) => child.once('close', resolve));
    const [exitCode, signal] = await once(child, 'exit');
    // Its last words may still come. But a browser that it opened can keep its output for hours
    await Promise.race([closed, sleep(lastWordsMs, undefined, { ref: false })]);
    return exitCode ?? signal;
  }

  #read(text: string): void {
    this.#output = (this.#output + text).slice(-outputLimit);
    const { url, code } = findInvitation(this.#output);
    const needsCode = this.view.method === 'device';
    this.view = { ...this.view, url, code: needsCode ? code : null };
    if (url && (code || !needsCode)) this.#shown.resolve();
  }

  /** Whatever ended it first counts. */
  #finish(status: LoginView['status'], error: string | null = null): void {
    if (this.view.status !== 'waiting') return;
    this.view = { ...this.view, status, error, finishedAt: new Date().toISOString() };
    this.#shown.resolve();
  }
}

/** Not its whole group: the user's browser may be in it. */
function endProcess(child: ChildProcess): void {
  if (process.platform === 'win32') {
    runProgram('taskkill', ['/PID', `${child.pid}`, '/T', '/F']).catch(() => child.kill());
  } else {
    child.kill();
  }
  setTimeout(() => child.kill('SIGKILL'), killMs).unref();
}
