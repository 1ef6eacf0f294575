import { AsyncLocalStorage } from 'node:async_hooks';
import type { LoginView } from '#api/connection';
import { failure } from '#base/failure';
import type { Environment } from '#config/user-paths';
import { LoginRun } from './chatgpt-login/login-run.ts';
import { forgetChatgptModels } from './chatgpt-models.ts';
import { clearChatgptStatusCache } from './chatgpt-status.ts';
import { runCli } from './codex-cli.ts';

export interface LoginOptions {
  /** With a code, which the user can type on another computer. */
  readonly device?: boolean;
  /** Takes the place of a sign-in that is under way. */
  readonly restart?: boolean;
  readonly environment?: Environment;
}

/** Signs in to ChatGPT, once at a time. Codex does it, and keeps what it gets. */
export class CodexLogin {
  readonly #environment: Environment;
  readonly #onDone: (environment: Environment) => void;
  #login: LoginRun | null = null;

  /** `onDone` is told in which environment somebody signed in. */
  constructor(environment: Environment, onDone: (environment: Environment) => void) {
    this.#environment = environment;
    this.#onDone = AsyncLocalStorage.bind(onDone); // not for the account whose request began it
  }

  /** Null before the first sign-in. */
  view(): LoginView | null {
    return this.#login?.view ?? null;
  }

  /** Answers as soon as there is something for the user to open. */
  async start({
    device = false,
    restart = false,
    environment = this.#environment,
  }: LoginOptions = {}): Promise<LoginView> {
    const previous = this.#login;
    if (previous?.view.status === 'waiting' && !restart) {
      throw failure('E_STATE', '已有一次登录在进行，先完成或取消它。');
    }
    const onDone = () => {
      clearChatgptStatusCache(environment);
      this.#onDone(environment);
    };
    const login = new LoginRun({ environment, device, after: previous?.stop(), onDone });
    this.#login = login;
    await login.shown;
    return login.view;
  }

  /** Does not wait for the program to end. */
  cancel(reason?: string): LoginView | null {
    this.#login?.cancel(reason);
    return this.view();
  }

  async stop(reason?: string): Promise<LoginView | null> {
    await this.#login?.stop(reason);
    return this.view();
  }
}

export async function chatgptLogout(environment: Environment): Promise<void> {
  const { ok, text } = await runCli(environment, ['logout']);
  const lastWords = text.slice(-200).toWellFormed();
  if (!ok) throw failure('E_PROGRAM', `退出登录失败：${lastWords || '未知原因'}`);
  clearChatgptStatusCache(environment);
  await forgetChatgptModels(environment);
}
