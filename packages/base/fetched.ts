import { createLimitedQueue } from './limited-queue.ts';

/**
 * Lets a computation read at one go what may still lie on disk: a reader that has no answer yet
 * throws, and `whenFetched` starts the computation again once the answer is there.
 */
export class Fetched<Value> {
  readonly #fetch: (key: string) => Promise<Value>;
  readonly #inTurn: ReturnType<typeof createLimitedQueue>;
  readonly #answers = new Map<string, { readonly value: Value }>();
  readonly #underway = new Map<string, Promise<void>>();

  constructor(fetch: (key: string) => Promise<Value>, { limit }: { limit: number }) {
    this.#fetch = fetch;
    this.#inTurn = createLimitedQueue(limit);
  }

  get(key: string): Value {
    const known = this.#answers.get(key);
    if (known) return known.value;
    throw new Awaiting(this.#underway.get(key) ?? this.#start(key));
  }

  /** The next reader fetches anew. */
  forget(key: string): void {
    this.#answers.delete(key);
    this.#underway.delete(key);
  }

  #start(key: string): Promise<void> {
    const fetching = this.#inTurn(() => this.#fetch(key)).then(
      (value) => {
        if (this.#underway.get(key) !== fetching) return; // forgotten meanwhile
        this.#underway.delete(key);
        this.#answers.set(key, { value });
      },
      (error) => {
        if (this.#underway.get(key) === fetching) this.#underway.delete(key);
        throw error;
      },
    );
    fetching.catch(() => {}); // whoever waits for it sees the failure
    this.#underway.set(key, fetching);
    return fetching;
  }
}

/** What `compute` returns once everything that it reads is there. */
export async function whenFetched<Result>(compute: () => Result): Promise<Result> {
  for (;;) {
    try {
      return compute();
    } catch (error) {
      if (!(error instanceof Awaiting)) throw error;
      await error.answer;
    }
  }
}

/** Maps all items before it waits for any, so that what they need is fetched together. */
export function mapFetched<Item, Result>(
  items: Iterable<Item>,
  map: (item: Item) => Result,
): Result[] {
  const results: Result[] = [];
  const answers: Promise<unknown>[] = [];
  for (const item of items) {
    try {
      results.push(map(item));
    } catch (error) {
      if (!(error instanceof Awaiting)) throw error;
      answers.push(error.answer);
    }
  }
  if (answers.length > 0) throw new Awaiting(Promise.all(answers));
  return results;
}

/** Only `whenFetched` and `mapFetched` catch it; nobody else may. */
class Awaiting extends Error {
  readonly answer: Promise<unknown>;

  constructor(answer: Promise<unknown>) {
    super('A value was read that is not fetched yet: the reader has to run within `whenFetched`.');
    this.answer = answer;
  }
}
