/**
 * Values computed from others. Each is kept until something that it was computed from changes, so
 * a small change to a large research costs little. Computations run at one go, without waiting.
 */
export class Derived {
  readonly #values = new Map<string, { readonly value: unknown }>();
  /** The values that were computed from a source, which may be such a value itself. */
  readonly #dependants = new Map<string, Set<string>>();
  #sources: Set<string> | null = null;

  /** Notes that the value being computed depends on this source. */
  use(source: string): void {
    this.#sources?.add(source);
  }

  get<Value>(key: string, compute: () => Value): Value {
    this.use(key);
    const known = this.#values.get(key);
    if (known) return known.value as Value;
    const outer = this.#sources;
    const sources = new Set<string>();
    this.#sources = sources;
    try {
      const value = compute();
      this.#values.set(key, { value });
      for (const source of sources) this.#dependantsOf(source).add(key);
      return value;
    } finally {
      this.#sources = outer;
    }
  }

  /** Forgets whatever was computed from these sources. */
  change(sources: Iterable<string>): void {
    const changed = [...sources];
    for (const source of changed) {
      const dependants = this.#dependants.get(source) ?? [];
      this.#dependants.delete(source);
      for (const key of dependants) if (this.#values.delete(key)) changed.push(key);
    }
  }

  #dependantsOf(source: string): Set<string> {
    let dependants = this.#dependants.get(source);
    if (!dependants) {
      dependants = new Set();
      this.#dependants.set(source, dependants);
    }
    return dependants;
  }
}
