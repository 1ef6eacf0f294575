import { createReadStream } from 'node:fs';

/** A log that another program is still writing, or has not begun yet. */
export class GrowingLog {
  /** Null until it is there. */
  file: string | null = null;
  readonly #find: () => Promise<string | null>;
  /** Where the next line begins. */
  #offset: number;

  constructor(find: () => Promise<string | null>, offset = 0) {
    this.#find = find;
    this.#offset = Math.max(offset || 0, 0);
  }

  /** The lines that were completed since the last call. */
  async *newLines(): AsyncGenerator<string> {
    this.file ??= await this.#find();
    if (!this.file) return;
    let rest: Buffer[] = [];
    for await (const chunk of createReadStream(this.file, { start: this.#offset })) {
      const end = chunk.lastIndexOf('\n') + 1;
      rest.push(chunk.subarray(0, end || chunk.length));
      if (end === 0) continue;
      const lines = Buffer.concat(rest);
      rest = [chunk.subarray(end)];
      this.#offset += lines.length;
      yield* lines.toString('utf8', 0, lines.length - 1).split('\n');
    }
  }
}
