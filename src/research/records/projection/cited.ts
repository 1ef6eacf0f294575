import type { FileTarget, RecordTarget, Reference } from '#yarex4/types';

/** What a record cites, by the keys that its body uses. */
export class Cited {
  readonly #references: ReadonlyMap<string, Reference>;

  constructor(refs: readonly Reference[]) {
    this.#references = new Map(refs.map((reference) => [reference.key, reference]));
  }

  record(key: string): RecordTarget | undefined {
    const target = this.#references.get(key)?.target;
    return target?.kind === 'record' ? target : undefined;
  }

  file(key: string): FileTarget | undefined {
    const target = this.#references.get(key)?.target;
    return target?.kind === 'file' ? target : undefined;
  }

  /** Which of several files of the same kind it is. */
  path(key: string): string | undefined {
    return this.#references.get(key)?.locator?.path;
  }
}
