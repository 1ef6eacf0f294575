import { once } from 'node:events';
import type { Writable } from 'node:stream';

type Make = () => string | Promise<string>;

/**
 * Writes no faster than the other side reads. Until its turn comes a text is not even made, and
 * one that is planned again meanwhile is made once.
 */
export class PacedWriter {
  readonly #output: Writable;
  readonly #planned = new Map<string, Make>();
  #isWriting = false;

  constructor(output: Writable) {
    this.#output = output;
  }

  /** `key` names what the text is about. */
  plan(key: string, make: Make): void {
    this.#planned.set(key, make);
    if (!this.#isWriting) this.#write();
  }

  async #write(): Promise<void> {
    this.#isWriting = true;
    for (const [key, make] of this.#planned) {
      this.#planned.delete(key);
      const text = await Promise.try(make).catch(() => ''); // it is told of again with the next change
      if (this.#output.writableEnded) return;
      // Once the other side has left this waits forever, and is forgotten together with the output.
      if (text && !this.#output.write(text)) await once(this.#output, 'drain');
    }
    this.#isWriting = false;
  }
}
