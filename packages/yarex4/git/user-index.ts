import { link, open, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fromInput, type GitProgram } from './program.ts';

/**
 * The user's index, and the commit that it is known to hold exactly. As long as nothing else is
 * staged, a commit is built in a copy of it, which then takes its place: reading the tree of a
 * grown project into an empty index, and updating the user's one afterwards, cost far more.
 */
export class UserIndex {
  readonly #git: GitProgram;
  readonly #file: string;
  #known: { commit: string; checksum: string } | undefined;

  constructor(git: GitProgram) {
    this.#git = git;
    this.#file = join(git.directory, '.git', 'index');
  }

  /** Copies it to `file` if it holds exactly this commit. */
  async copyTo(file: string, commit: string): Promise<boolean> {
    try {
      await link(this.#file, file); // git replaces an index and never writes into it
    } catch {
      return false; // none yet, a linked work tree, a file system without links
    }
    const checksum = await readChecksum(file);
    const known = this.#known?.commit === commit && this.#known.checksum === checksum;
    if (checksum && (known || (await this.#isExactly(commit, { GIT_INDEX_FILE: file })))) {
      this.#known = { commit, checksum };
      return true;
    }
    await rm(file);
    return false;
  }

  /** Puts the copy, which now holds `commit`, in its place, unless that was changed meanwhile. */
  async replaceBy(file: string, commit: string): Promise<boolean> {
    const lock = `${this.#file}.lock`;
    try {
      await link(file, lock); // taken as git takes it: the later of two fails
    } catch {
      return false;
    }
    try {
      const [before, checksum] = await Promise.all([this.#file, file].map(readChecksum));
      if (checksum && before === this.#known?.checksum) {
        await rename(lock, this.#file);
        this.#known = { commit, checksum };
        return true;
      }
    } catch {
      // on Windows another program may hold the index open
    }
    await rm(lock, { force: true });
    return false;
  }

  /** Updates these names only: what else is staged stays staged. */
  async update(names: readonly string[], commit: string): Promise<boolean> {
    if (names.length === 0) return true; // git would take none for all
    try {
      await this.#git.run(['reset', '-q', ...fromInput, commit], { input: names.join('\0') });
      return true;
    } catch {
      return false; // locked by another program
    }
  }

  async #isExactly(commit: string, env: NodeJS.ProcessEnv): Promise<boolean> {
    const [difference, plain] = await Promise.all([
      this.#git.find(['diff-index', '--cached', '--quiet', commit], { env }),
      this.#isPlain(env),
    ]);
    return difference !== null && plain;
  }

  /** Whether no file is marked as never changing or as left out: git would not see its edits. */
  async #isPlain(env: NodeJS.ProcessEnv): Promise<boolean> {
    for await (const line of this.#git.lines(['ls-files', '-v', '-z'], { env, separator: '\0' })) {
      if (!line.startsWith('H ')) return false;
    }
    return true;
  }
}

/** The checksum of its content, with which an index ends; null where git was told to spare it. */
async function readChecksum(file: string): Promise<string | null> {
  const handle = await open(file);
  try {
    const { size } = await handle.stat();
    const { buffer } = await handle.read(Buffer.alloc(20), { position: size - 20 });
    return buffer.every((byte) => byte === 0) ? null : buffer.toString('hex');
  } finally {
    await handle.close();
  }
}
