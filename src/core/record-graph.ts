export interface Outline {
  readonly type: string;
  /** The ids of the records that it cites. */
  readonly cites: readonly string[];
}

/** Which records there are of a type, and which cite a record. */
export class RecordGraph {
  readonly #outlines = new Map<string, Outline>();
  #index: Index | null = null;

  has(id: string): boolean {
    return this.#outlines.has(id);
  }

  outline(id: string): Outline | null {
    return this.#outlines.get(id) ?? null;
  }

  add(id: string, outline: Outline): void {
    this.#outlines.set(id, outline);
    this.#index = null;
  }

  citedBy(id: string): readonly string[] {
    this.#index ??= indexOutlines(this.#outlines);
    return this.#index.citedBy.get(id) ?? [];
  }

  ofType(type: string): string[] {
    this.#index ??= indexOutlines(this.#outlines);
    return [...(this.#index.byType.get(type) ?? [])];
  }
}

interface Index {
  readonly citedBy: ReadonlyMap<string, string[]>;
  readonly byType: ReadonlyMap<string, string[]>;
}

/** All at once, since records arrive in any order: 300,000 take a fraction of a second. */
function indexOutlines(outlines: ReadonlyMap<string, Outline>): Index {
  const citedBy = new Map<string, string[]>();
  const byType = new Map<string, string[]>();
  for (const [id, { type, cites }] of outlines) {
    append(byType, type, id);
    for (const cited of cites) append(citedBy, cited, id);
  }
  return { citedBy, byType };
}

function append(lists: Map<string, string[]>, key: string, id: string): void {
  const list = lists.get(key);
  if (!list) lists.set(key, [id]);
  else if (list.at(-1) !== id) list.push(id); // one record may cite another several times
}
