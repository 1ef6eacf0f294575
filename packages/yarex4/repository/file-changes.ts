import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { writeAtomic } from '#system/write-file';
import { safePath } from '#yarex4/safe-path';

/**
 * Runs an operation that changes files of the working tree. When it fails they are as they were
 * before: else every later write would find changes that nobody made.
 */
export async function changeFiles<T>(
  directory: string,
  operation: (files: FileChanges) => Promise<T>,
): Promise<T> {
  const store = await safePath(directory, `.sylvent/staging/before-${randomUUID()}`, {
    parents: true,
  });
  await mkdir(store);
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

/** Sets aside what it replaces or removes, so that going back needs no room on the disk. */
class FileChanges {
  readonly #directory: string;
  readonly #store: string;
  readonly #changed: { readonly file: string; readonly before: string | null }[] = [];
  #count = 0;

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
      await this.#setAside(file, rename);
    }
  }

  async undo(): Promise<void> {
    const failures: unknown[] = [];
    for (const { file, before } of this.#changed.toReversed()) {
      const undone = before ? rename(before, file) : rm(file, { force: true });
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
    await this.#setAside(file, copyFile);
    await writeAtomic(file, data, 0o600);
  }

  async #setAside(file: string, move: (from: string, to: string) => Promise<void>): Promise<void> {
    const before = join(this.#store, String(this.#count++));
    try {
      await move(file, before);
      this.#changed.push({ file, before });
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error;
      this.#changed.push({ file, before: null });
    }
  }
}
