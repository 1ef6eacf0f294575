/*
 * Answers a view's questions about files synchronously, by hash, from caches that fetch their
 * answers through YarexObjects. Each query first names the key file:<hash> to Derived, then asks
 * its cache; forget drops the cached answers and reports the same key as changed. Short texts and
 * quotable passages have caches of their own, since they differ in size limit and in how the text
 * is prepared.
 */
import type { Derived } from '#base/derived';
import { Fetched } from '#base/fetched';
import type { QuoteState } from '#view/board';
import { normalized } from '#view/content';
import type { ResearchSource } from '#view/research-source';
import { decodeText } from '#view/text';
import type { YarexObjects } from './file-index.ts';

/** What the view asks about files; each is looked at once, and again when it came or went. */
export class FileFacts implements Pick<ResearchSource, 'isLocal' | 'text' | 'checkQuote'> {
  readonly #objects: YarexObjects;
  readonly #derived: Derived;
  readonly #local = new Fetched((hash) => this.#objects.intact(hash), {
    limit: Number.POSITIVE_INFINITY, // they share their search through the workspace
  });
  readonly #texts = new RecentTexts(async (hash) => {
    const text = await this.#read(hash, { limit: mebibyte });
    // A text of nothing but white space counts as none; any other is kept untrimmed.
    return text?.trim() ? text : null;
  });
  readonly #passages = new RecentTexts(async (hash) => {
    const text = await this.#read(hash, { limit: 8 * mebibyte });
    return text === null ? null : normalized(text);
  });

  constructor({ objects, derived }: { objects: YarexObjects; derived: Derived }) {
    this.#objects = objects;
    this.#derived = derived;
  }

  isLocal(hash: string): boolean {
    this.#derived.use(`file:${hash}`);
    return this.#local.get(hash);
  }

  text(hash: string): string | null {
    this.#derived.use(`file:${hash}`);
    return this.#texts.get(hash);
  }

  checkQuote(hash: string, quote: string): QuoteState {
    this.#derived.use(`file:${hash}`);
    const passages = this.#passages.get(hash);
    // Null means that there was no text to search, as for a file over 8 MiB or one without a
    // verified copy, so the quote is not called missing.
    if (passages === null) return 'unchecked';
    return passages.includes(normalized(quote)) ? 'verified' : 'missing';
  }

  /** For a file that came or went. */
  forget(hash: string): void {
    // The answers go before the change is reported, so that nobody who asks again on hearing of it
    // gets an old one.
    for (const answers of [this.#local, this.#texts, this.#passages]) answers.forget(hash);
    this.#derived.change([`file:${hash}`]);
  }

  async #read(hash: string, { limit }: { limit: number }): Promise<string | null> {
    // An unregistered hash passes with size 0, but intact then answers false for it.
    const { size = 0 } = this.#objects.targets.get(hash) ?? {};
    if (size > limit || !(await this.#objects.intact(hash))) return null;
    return decodeText(await this.#objects.read(hash));
  }
}

const mebibyte = 1024 * 1024;

/** Texts take memory, and what was computed from them is kept: only the last ones stay. */
class RecentTexts extends Fetched<string | null> {
  readonly #read = new Set<string>();

  constructor(fetch: (hash: string) => Promise<string | null>) {
    super(fetch, { limit: 8 });
  }

  override get(hash: string): string | null {
    const text = super.get(hash);
    this.#read.delete(hash);
    this.#read.add(hash);
    // A Set keeps the order of insertion, and deleting before adding moves a hash to the end. So
    // the first is the one not asked for longest, and the 101st different hash pushes it out.
    const [oldest = hash] = this.#read;
    if (this.#read.size > 100) {
      this.#read.delete(oldest);
      this.forget(oldest);
    }
    return text;
  }
}
