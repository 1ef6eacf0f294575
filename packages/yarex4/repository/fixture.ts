import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { onTestFinished } from 'vitest';
import { YarexRepository } from '#yarex4/repository';
import type { InitOptions } from './init.ts';

/** A project folder in a home of its own, so that no test sees the settings of whoever runs it. */
export class Project {
  readonly directory: string;
  readonly environment: NodeJS.ProcessEnv;

  private constructor(home: string) {
    this.directory = join(home, '研究 [1]');
    this.environment = {
      ...process.env,
      HOME: home,
      XDG_CONFIG_HOME: home,
      GIT_CONFIG_NOSYSTEM: '1',
    };
  }

  static async create(): Promise<Project> {
    const home = await mkdtemp(join(tmpdir(), 'yarex-'));
    onTestFinished(() => rm(home, { recursive: true }));
    await writeFile(
      join(home, '.gitconfig'),
      '[user]\nname = user\nemail = user@example.invalid\n',
    );
    const project = new Project(home);
    await mkdir(project.directory);
    return project;
  }

  init(options?: InitOptions): Promise<YarexRepository> {
    return YarexRepository.init(this.directory, { environment: this.environment, ...options });
  }

  open(): Promise<YarexRepository> {
    return YarexRepository.open(this.directory, { environment: this.environment });
  }

  /** What the user types in a terminal. */
  async git(...args: string[]): Promise<string> {
    const options = { cwd: this.directory, env: this.environment };
    return (await promisify(execFile)('git', args, options)).stdout;
  }

  async write(name: string, data: string | Uint8Array): Promise<void> {
    const file = join(this.directory, name);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, data);
  }

  /** What the user does in an editor. */
  async replace(name: string, [old, text]: readonly [string, string]): Promise<void> {
    const file = join(this.directory, name);
    await writeFile(file, (await readFile(file, 'utf8')).replace(old, text));
  }

  /** Every file but git's own, also the private ones that nobody cleaned up. */
  async files(): Promise<Record<string, string>> {
    const entries = await readdir(this.directory, { recursive: true, withFileTypes: true });
    const files = entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name));
    const texts = files
      .sort()
      .map(async (file) => [relative(this.directory, file), await readFile(file, 'utf8')]);
    return Object.fromEntries(
      await Promise.all(texts).then((all) => all.filter(([name]) => !name?.startsWith('.git/'))),
    );
  }
}

export function card(title: string, more: object = {}) {
  return { title, content: '', ...more };
}
