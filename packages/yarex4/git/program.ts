import { failure } from '#base/failure';
import { splitLines } from '#base/split-lines';
import {
  ProgramFailure,
  type ProgramOptions,
  runProgram,
  streamProgram,
} from '#system/run-program';

export interface GitOptions {
  /** Variables that win over all others: an index of one's own, an author. */
  env?: NodeJS.ProcessEnv;
  input?: ProgramOptions['input'];
  maxBuffer?: number;
  timeout?: number;
}

/** Lets `input` name the files, joined by NUL: a command line of Windows ends at 32,767 characters. */
export const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];

/** The outside program git in one working tree, out of reach of hooks and inherited variables. */
export class GitProgram {
  readonly directory: string;
  readonly environment: NodeJS.ProcessEnv;

  constructor(
    directory: string,
    { environment = process.env }: { environment?: NodeJS.ProcessEnv } = {},
  ) {
    this.directory = directory;
    this.environment = environment;
  }

  /** What git prints; `E_GIT` when it fails, with its `exitCode`, which is null if it never ran. */
  run(args: readonly string[], options: GitOptions & { encoding: 'buffer' }): Promise<Buffer>;
  run(args: readonly string[], options?: GitOptions & { encoding?: 'utf8' }): Promise<string>;
  async run(
    args: readonly string[],
    options: GitOptions & { encoding?: 'utf8' | 'buffer' } = {},
  ): Promise<string | Buffer> {
    const { encoding, env, timeout = timeLimit, ...rest } = options;
    try {
      const output = await runProgram('git', this.#arguments(args), {
        ...rest,
        timeout,
        env: this.#variables(env),
      });
      return encoding === 'buffer' ? output : output.toString();
    } catch (error) {
      throw translate(error);
    }
  }

  /** The same as a stream, without a limit: for what grows with the history of a project. */
  async *lines(
    args: readonly string[],
    { separator, env, input }: Pick<GitOptions, 'env' | 'input'> & { separator?: string } = {},
  ): AsyncGenerator<string> {
    const options = { input, timeout: timeLimit, env: this.#variables(env) };
    try {
      yield* splitLines(streamProgram('git', this.#arguments(args), options), separator);
    } catch (error) {
      throw translate(error);
    }
  }

  /** The one line that git answers, or null when it says no; fails when git cannot run. */
  async find(args: readonly string[], options: GitOptions = {}): Promise<string | null> {
    try {
      return (await this.run(args, options)).replace(/\r?\n$/, '');
    } catch (error) {
      if (didAnswer(error)) return null;
      throw error;
    }
  }

  #arguments(args: readonly string[]): string[] {
    const [command = ''] = args; // LFS itself asks by pattern, and the other knows no pathspecs
    const literal = ['lfs', 'check-ignore'].includes(command) ? [] : ['--literal-pathspecs'];
    return ['-C', this.directory, ...literal, ...settings, ...args];
  }

  #variables(extra?: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
    const variables = { ...this.environment };
    for (const name of redirecting) delete variables[name];
    return { ...variables, GIT_TERMINAL_PROMPT: '0', GIT_LFS_SKIP_SMUDGE: '1', ...extra };
  }
}

const timeLimit = 120_000;

const settings = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'core.autocrlf=false', // the bytes in the working tree are the bytes hashed, on every system
  'core.ignoreStat=false', // else git would take the files that it wrote as never changing
  'i18n.commitEncoding=UTF-8',
  'i18n.logOutputEncoding=UTF-8',
  'log.follow=false', // else git would leave out commits that a walk needs
  'filter.lfs.process=git-lfs filter-process', // LFS works also where it was never set up
  'filter.lfs.clean=git-lfs clean -- %f',
  'filter.lfs.smudge=git-lfs smudge -- %f',
  'filter.lfs.required=true',
].flatMap((setting) => ['-c', setting]);

/** Left by an outer git, a hook or an editor, these would lead to another repository. */
const redirecting = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_COMMON_DIR',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
];

function translate(error: unknown): unknown {
  if (!(error instanceof ProgramFailure)) return error;
  const { message, exitCode, stderr } = error;
  const code = error.code === 'L_RESOURCE_LIMIT' ? error.code : 'E_GIT';
  return failure(code, message, { exitCode, stderr, cause: error });
}

/** 126 and 127 are the answer of a wrapper that finds no git. */
function didAnswer(error: unknown): boolean {
  const { exitCode } = error as { exitCode?: number | null };
  return typeof exitCode === 'number' && exitCode !== 126 && exitCode !== 127;
}
