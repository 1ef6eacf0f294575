import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { createSerialQueue } from '#base/serial-queue';
import { hexOf } from '#yarex4/file-identity';
import type { Git } from '#yarex4/git';

/** What Git LFS keeps on this machine for a repository. */
export class LfsStore {
  readonly #git: Git;
  readonly #inTurn = createSerialQueue();
  readonly #paths = new Set<string>();
  #answer: Promise<ReadonlySet<string>> | undefined;
  #folder: Promise<string | undefined> | undefined;

  constructor(git: Git) {
    this.#git = git;
  }

  /** The file with this digest, if Git LFS has received it. */
  async find(digest: string): Promise<string | null> {
    const folder = await this.#findFolder();
    if (!folder) return null;
    const hash = hexOf(digest);
    const file = join(folder, hash.slice(0, 2), hash.slice(2, 4), hash);
    const entry = await lstat(file).catch(() => null);
    return entry?.isFile() ? file : null;
  }

  /** Hands over the bytes of a path that Git LFS tracks, so that a later push can send them. */
  async add(path: string, file: string): Promise<void> {
    if (!(await this.#isTracked(path))) return;
    const store = ['hash-object', '-w', `--path=${path}`, '--', file];
    await this.#git.run(store).catch(() => {}); // committing the path does the same, and fails aloud
  }

  /** Asks about many paths at once: starting a program holds up everything else for a moment. */
  async #isTracked(path: string): Promise<boolean> {
    this.#paths.add(path);
    this.#answer ??= this.#inTurn(() => this.#findTracked());
    return (await this.#answer).has(path);
  }

  async #findTracked(): Promise<ReadonlySet<string>> {
    await setTimeout(10); // the other files of a folder are on their way
    const input = Array.from(this.#paths, (path) => `${path}\0`).join('');
    this.#paths.clear();
    this.#answer = undefined;
    const answer = await this.#git
      .run(['check-attr', '--stdin', '-z', 'filter'], { input })
      .catch(() => '');
    const fields = answer.split('\0');
    return new Set(fields.filter((_, index) => fields[index + 2] === 'lfs' && index % 3 === 0));
  }

  /** Asking takes a tenth of a second, and a fresh clone may hold hundreds of pointers. */
  #findFolder(): Promise<string | undefined> {
    this.#folder ??= this.#git.run(['lfs', 'env']).then(
      (settings) => /^LocalMediaDir=(.+)$/m.exec(settings)?.[1],
      () => {
        this.#folder = undefined; // Git LFS may still be installed
        return undefined;
      },
    );
    return this.#folder;
  }
}
