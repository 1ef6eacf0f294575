interface Reading<Value> {
  readonly key: readonly unknown[];
  readonly value: Promise<Value>;
  /** Infinite as long as it is under way. */
  until: number;
}

/** Reads once for all who ask, until something that the reading depends on has changed. */
export class KeptReading<Value> {
  #last: Reading<Value> | null = null;

  /** `key` lists what it depends on; `keepMs` is for changes that nobody tells of. */
  read(
    key: readonly unknown[],
    { keepMs, read }: { keepMs: number; read: () => Promise<Value> },
  ): Promise<Value> {
    const last = this.#last;
    const isKept = last && performance.now() < last.until;
    if (isKept && key.every((item, index) => item === last.key[index])) return last.value;
    const reading = { key, value: read(), until: Number.POSITIVE_INFINITY };
    this.#last = reading;
    reading.value.then(
      () => {
        reading.until = performance.now() + keepMs;
      },
      () => {
        reading.until = 0; // the next one tries again
      },
    );
    return reading.value;
  }

  /** Whoever asks from now on sees what has changed before. */
  drop(): void {
    this.#last = null;
  }
}
