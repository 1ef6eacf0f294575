/** By record, the versions that cite any version of it. */
export class Citers {
  readonly #byRecord = new Map<string, Set<string>>();

  /** In an order that does not depend on what was added first. */
  of(record: string): readonly string[] {
    return [...(this.#byRecord.get(record) ?? [])].sort();
  }

  add(record: string, version: string): void {
    const citers = this.#byRecord.get(record);
    if (citers) citers.add(version);
    else this.#byRecord.set(record, new Set([version]));
  }

  delete(record: string, version: string): void {
    this.#byRecord.get(record)?.delete(version);
  }
}
