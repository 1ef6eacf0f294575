import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { hexOf } from '#yarex4/file-identity';
import type { Git } from '#yarex4/git';

/** What Git LFS keeps on this machine for a repository. */
export class LfsStore {
  readonly #git: Git;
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
    const attribute = await this.#git
      .run(['check-attr', '-z', 'filter', '--', path])
      .catch(() => '');
    if (attribute.split('\0')[2] !== 'lfs') return;
    const store = ['hash-object', '-w', `--path=${path}`, '--', file];
    await this.#git.run(store).catch(() => {}); // committing the path does the same, and fails aloud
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
