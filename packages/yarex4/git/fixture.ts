import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { onTestFinished } from 'vitest';
import { Git } from '#yarex4/git';

/** A folder in a home of its own, so that no test sees the settings of whoever runs it. */
export class WorkTree {
  readonly directory: string;
  readonly environment: NodeJS.ProcessEnv;

  constructor(home: string) {
    this.directory = join(home, '研究 [1]');
    this.environment = {
      ...process.env,
      HOME: home,
      XDG_CONFIG_HOME: home,
      GIT_CONFIG_NOSYSTEM: '1',
    };
  }

  static async create<Tree extends WorkTree>(this: new (home: string) => Tree): Promise<Tree> {
    const home = await mkdtemp(join(tmpdir(), 'sylvent-git-'));
    onTestFinished(() => rm(home, { recursive: true }));
    await writeFile(join(home, '.gitconfig'), '[user]\nname = user\nemail = user@home.invalid\n');
    const tree = new this(home);
    await mkdir(tree.directory);
    return tree;
  }

  /** With a repository in it, as the record store makes one. */
  static async init(...options: string[]): Promise<{ tree: WorkTree; git: Git }> {
    const tree = await WorkTree.create();
    await tree.type('init', '-q', ...options);
    await tree.write('.git/info/exclude', '/.sylvent/\n');
    return { tree, git: new Git(tree.directory, tree) };
  }

  /** What the user types after `git` in a terminal. */
  async type(...args: string[]): Promise<string> {
    const options = { cwd: this.directory, env: this.environment };
    return (await promisify(execFile)('git', args, options)).stdout;
  }

  async write(name: string, data: string | Uint8Array, { mode = 0o644 } = {}): Promise<void> {
    const file = join(this.directory, name);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, data, { mode });
  }

  remove(name: string): Promise<void> {
    return rm(join(this.directory, name), { recursive: true });
  }
}
