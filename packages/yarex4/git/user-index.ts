import { randomUUID } from 'node:crypto';
import { copyFile, link, open, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#base/failure';
import { thisProcess } from '#system/process-identity';
import { json } from '#yarex4/format';
import { safePath } from '#yarex4/safe-path';
import { fromInput, type GitProgram } from './program.ts';

interface Replacement {
  /** An index that holds the commit, if it was copied from the user's; else it is free for use. */
  readonly index: string;
  readonly copied: boolean;
  readonly names: readonly string[];
  readonly commit: string;
}

/** What a lock of ours is a link to: by this it is known again when it was left behind. */
export const lockMark = 'index-lock-';

/**
 * The user's index, and the commit that it is known to hold exactly. As long as nothing else is
 * staged, a commit is built in a copy of it, which then takes its place: reading the tree of a
 * grown project into an empty index, and updating the user's one afterwards, cost far more.
 */
export class UserIndex {
  readonly #git: GitProgram;
  readonly #file: string;
  #known: { commit: string; checksum: string } | undefined;
  #isLocked = false;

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

  /** Keeps other commands of git out until the result is called; null while one is at work. */
  async lock(): Promise<(() => Promise<void>) | null> {
    const lock = `${this.#file}.lock`;
    const name = `.sylvent/staging/${lockMark}${randomUUID()}`;
    const mark = await safePath(this.#git.directory, name, { parents: true });
    await writeFile(mark, json(thisProcess()));
    try {
      await link(mark, lock); // taken as git takes it: the later of two fails
      this.#isLocked = true;
      return async () => {
        this.#isLocked = false;
        await rm(lock, { force: true });
        await rm(mark, { force: true });
      };
    } catch (error) {
      await rm(mark, { force: true });
      // A linked work tree has its index elsewhere, and some file systems have no links.
      return codeOf(error) === 'EEXIST' ? null : async () => {};
    }
  }

  /**
   * Brings the locked index up to a commit of these names: by the one that was made for it, unless
   * the user's was changed meanwhile; whatever else is staged stays staged.
   */
  async replace({ index, copied, names, commit }: Replacement): Promise<boolean> {
    if (!this.#isLocked) return false;
    try {
      const checksum = await readChecksum(index);
      const isSame =
        copied && checksum && (await readChecksum(this.#file)) === this.#known?.checksum;
      if (!isSame) {
        await copyFile(this.#file, index);
        if (!(await this.update(names, commit, { GIT_INDEX_FILE: index }))) return false;
      }
      await rename(index, this.#file);
      if (isSame) this.#known = { commit, checksum };
      return true;
    } catch {
      return false; // there is none yet, or on Windows another program holds it open
    }
  }

  /** Updates these names only. */
  async update(
    names: readonly string[],
    commit: string,
    env?: NodeJS.ProcessEnv,
  ): Promise<boolean> {
    if (names.length === 0) return true; // git would take none for all
    try {
      await this.#git.run(['reset', '-q', ...fromInput, commit], { input: names.join('\0'), env });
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
