import { randomUUID } from 'node:crypto';
import { copyFile, link, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { codeOf } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { thisProcess } from '#system/process-identity';
import { writeAtomic } from '#system/write-file';
import { json } from '#yarex4/format';
import { safePath } from '#yarex4/safe-path';

/**
 * Runs an operation that changes files of the working tree. When it fails they are as they were
 * before: else every later write would find changes that nobody made. Where the program itself ends
 * meanwhile, `recoverWrites` puts them back.
 */
export async function changeFiles<T>(
  directory: string,
  operation: (files: FileChanges) => Promise<T>,
): Promise<T> {
  const name = `${storeFolder}/before-${randomUUID()}`;
  const store = await safePath(directory, name, { parents: true });
  await mkdir(store);
  await writeFile(join(store, writerFile), json(thisProcess()));
  const files = new FileChanges(directory, store);
  try {
    const result = await operation(files);
    await files.forget();
    return result;
  } catch (error) {
    await files.undo();
    throw error;
  }
}

export const storeFolder = '.sylvent/staging';
export const writerFile = 'writer.json';

/**
 * Sets aside what it replaces or removes, so that going back needs no room on the disk: originals
 * lie under their names in `old`, and `new` names the files that there were none of.
 */
class FileChanges {
  readonly #directory: string;
  readonly #store: string;
  readonly #changed: { readonly file: string; readonly old: string | null }[] = [];

  constructor(directory: string, store: string) {
    this.#directory = directory;
    this.#store = store;
  }

  async write(files: Iterable<readonly [name: string, data: string | Uint8Array]>): Promise<void> {
    // Each waits for the disk most of the time, so many may wait together.
    await runLimited([...files], ([name, data]) => this.#write(name, data), { limit: 100 });
  }

  /** Removes files and whole folders; one that is gone already is no failure. */
  async remove(names: Iterable<string>): Promise<void> {
    for (const name of names) {
      const file = await safePath(this.#directory, name, { allowDirectory: true });
      await this.#setAside(name, { file, move: rename });
    }
  }

  async undo(): Promise<void> {
    const failures: unknown[] = [];
    for (const { file, old } of this.#changed.toReversed()) {
      const undone = old ? rename(old, file) : rm(file, { force: true });
      await undone.catch((error) => failures.push(error)); // the others can still go back
    }
    if (failures.length > 0) throw failures[0];
    await this.forget();
  }

  async forget(): Promise<void> {
    await rm(this.#store, { recursive: true }).catch(() => {}); // private, and in nobody's way
  }

  async #write(name: string, data: string | Uint8Array): Promise<void> {
    const file = await safePath(this.#directory, name, { parents: true });
    await this.#setAside(name, { file, move: keep });
    await writeAtomic(file, data, 0o600);
  }

  async #setAside(
    name: string,
    { file, move }: { file: string; move: (from: string, to: string) => Promise<void> },
  ): Promise<void> {
    const old = join(this.#store, 'old', name);
    await mkdir(dirname(old), { recursive: true });
    try {
      await move(file, old);
      this.#changed.push({ file, old });
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error;
      await writeAtomic(join(this.#store, 'new', name), '');
      this.#changed.push({ file, old: null });
    }
  }
}

/** The original stays where it is until another file takes its name; a copy could be cut short. */
async function keep(file: string, old: string): Promise<void> {
  await link(file, old).catch((error) => {
    if (codeOf(error) === 'ENOENT') throw error;
    return copyFile(file, old); // a file system without links
  });
}
