import { foldedNote } from '#rules/presentation/shorten';

const partLength = 300_000;

/**
 * Collects what a command prints; of very much the beginning and the end. Joined strings share
 * their text: nothing is copied as long as whole parts are dropped instead of cutting one.
 */
export class LongOutput {
  #start = '';
  #recent = '';
  #latest = '';
  #isFolded = false;

  /** Goes on with what is there already. */
  static from(output: LongOutput | string | null | undefined): LongOutput {
    return output instanceof LongOutput ? output : new LongOutput().add(output ?? '');
  }

  add(piece: string): this {
    if (this.#start.length < partLength) {
      this.#start += piece;
      return this;
    }
    this.#latest += piece;
    if (this.#latest.length < partLength) return this;
    this.#isFolded ||= this.#recent !== '';
    this.#recent = this.#latest;
    this.#latest = '';
    return this;
  }

  toString(): string {
    return this.#start + (this.#isFolded ? foldedNote : '') + this.#recent + this.#latest;
  }
}
