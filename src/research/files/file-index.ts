import { readFile } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { failure } from '#base/failure';
import { createLimitedQueue } from '#base/limited-queue';
import type { ArchivedFile, ArchiveOptions } from '#yarex4/content';
import { hexOf, matches } from '#yarex4/file-identity';
import type { YarexRepository } from '#yarex4/repository';
import type { FileTarget, Reference } from '#yarex4/types';

export interface StoredFile {
  readonly sha256: string;
  readonly byteSize: number;
  /** Where it lies in the workspace. */
  readonly path?: string;
}

/** The files that the research and its conversations cite, by their SHA-256. */
export class YarexObjects {
  readonly targets = new Map<string, FileTarget>();
  readonly #content: YarexRepository['content'];
  readonly #onChange: (hash: string) => void;
  /** Where a verified copy was last found; null when there was none. */
  readonly #places = new Map<string, string | null>();
  /** A view asks for thousands of files at once; others have requests to answer meanwhile. */
  readonly #begin = createLimitedQueue(100);
  #hasChanged = false;
  #nextSearch = 0;

  /** `onChange` hears of a file that was here and is no longer, and of one that came back. */
  constructor(
    { content }: Pick<YarexRepository, 'content'>,
    { onChange = () => {} }: { onChange?: (hash: string) => void } = {},
  ) {
    this.#content = content;
    this.#onChange = onChange;
  }

  register(target: FileTarget): FileTarget {
    const hash = hexOf(target.digest);
    const known = this.targets.get(hash);
    if (known && known.size !== target.size) {
      throw failure('E_CONTENT_MISMATCH', '同一文件摘要对应不同大小。');
    }
    const merged = { ...known, ...target };
    this.targets.set(hash, merged);
    return merged;
  }

  /** Makes the files known that a document cites, so that they are found by content. */
  registerCited({ refs = [] }: { readonly refs?: readonly Reference[] }): void {
    for (const { target } of refs) {
      if (target.kind !== 'file') continue;
      try {
        this.register(target);
      } catch {
        // It contradicts another document, so one was edited by hand: that must not lock the project.
      }
    }
  }

  put(bytes: Uint8Array, options?: ArchiveOptions): Promise<StoredFile> {
    return this.#add(this.#content.archive(bytes, options));
  }

  putFile(file: string, options?: ArchiveOptions): Promise<StoredFile> {
    return this.#add(this.#content.archive(file, options));
  }

  async #add(archiving: Promise<ArchivedFile>): Promise<StoredFile> {
    const { digest, size, path } = this.register(await archiving);
    const sha256 = hexOf(digest);
    if (this.#places.get(sha256) === null) await this.find(sha256);
    return { sha256, byteSize: size, path };
  }

  /** The path of a verified copy on this machine. */
  async find(hash: string): Promise<string | null> {
    const target = this.targets.get(hash);
    if (!target) return null;
    await this.#begin(nextTurn);
    const known = this.#places.get(hash);
    if (known && (await this.#holds(known, target))) return known;
    const { path } = await this.#content.locate(target, { allLocations: false });
    this.#note(hash, path);
    return path;
  }

  async intact(hash: string): Promise<boolean> {
    return (await this.find(hash)) !== null;
  }

  async read(hash: string): Promise<Buffer> {
    const file = await this.find(hash);
    if (!file) throw failure('U_CONTENT_ABSENT', `原件不在本机或未通过核验：${hash}`);
    return readFile(file);
  }

  own(): string[] {
    return [...this.targets.keys()];
  }

  /** Looks after the files that were asked for; true when none came or went since the last time. */
  async allVerified(): Promise<boolean> {
    const { found = [], missing = [] } = Object.groupBy(this.#places.keys(), (hash) =>
      this.#places.get(hash) === null ? 'missing' : 'found',
    );
    // Takes long, so whatever comes of it counts the next time; what fails is still missing.
    this.#searchAgain(missing).catch(() => {});
    await this.#findAll(found);
    const hadChanged = this.#hasChanged;
    this.#hasChanged = false;
    return !hadChanged;
  }

  /** Rests ten seconds between two searches, and longer where the workspace is large. */
  async #searchAgain(missing: readonly string[]): Promise<void> {
    const start = Date.now();
    if (missing.length === 0 || start < this.#nextSearch) return;
    this.#nextSearch = Number.POSITIVE_INFINITY;
    try {
      await this.#findAll(missing);
    } finally {
      const end = Date.now();
      this.#nextSearch = end + Math.max(10_000, 10 * (end - start));
    }
  }

  #findAll(hashes: readonly string[]): Promise<unknown> {
    return Promise.all(hashes.map((hash) => this.find(hash)));
  }

  async #holds(file: string, target: FileTarget): Promise<boolean> {
    const held = await this.#content.identify(file).catch(() => null); // gone, or not ours to read
    return held !== null && matches(held, target);
  }

  #note(hash: string, place: string | null): void {
    const before = this.#places.get(hash);
    this.#places.set(hash, place);
    if (before === undefined || (before === null) === (place === null)) return;
    this.#hasChanged = true;
    this.#onChange(hash);
  }
}
