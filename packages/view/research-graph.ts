import type { Derived } from '#base/derived';
import { Citers } from './research-graph/citers.ts';
import { rootOf } from './version-handle.ts';

/** What the graph keeps of a version, or of a record as it lies in the working tree. */
export interface Outline {
  readonly type: string;
  /** The version handles and ids of the records that it cites. */
  readonly cites: readonly string[];
  /** Those of them that it rests on. */
  readonly bases: readonly string[];
  /** The record that an assessment judges. */
  readonly subject?: string;
  /** Of a material: made from another one, a person's own words, known by name only. */
  readonly derived?: boolean;
  readonly said?: boolean;
  readonly unfetched?: boolean;
  /** Of an execution: its own id, and the version of the task that it ran. */
  readonly start?: string;
  readonly task?: string;
  readonly state?: string;
}

/** A record with its committed versions, oldest first. */
export interface Entity {
  readonly id: string;
  readonly type: string;
  readonly versions: readonly string[];
  /** The newest version, unless the record is removed. */
  readonly current: readonly string[];
  /** `current`, or the bare id of a removed record. */
  readonly heads: readonly string[];
  readonly removed: boolean;
}

export interface GraphContent {
  /** By version handle, and by record id as it lies in the working tree. */
  readonly outlines: Map<string, Outline>;
  readonly entities: ReadonlyMap<string, Entity>;
  readonly derived: Derived;
}

/** Which records there are, and which cite which. A refresh that finds a change makes a new one. */
export class YarexGraph {
  readonly #outlines: Map<string, Outline>;
  readonly #entities: ReadonlyMap<string, Entity>;
  readonly #derived: Derived;
  #byType: ReadonlyMap<string, readonly Entity[]> | null = null;
  #citers: Citers | null = null;
  /** What is known for good about versions. */
  readonly #grounds = new Map<string, boolean>();

  constructor({ outlines, entities, derived }: GraphContent) {
    this.#outlines = outlines;
    this.#entities = entities;
    this.#derived = derived;
  }

  has(id: string): boolean {
    this.#derived.use(this.rootOf(id));
    return this.#outlines.has(id) || this.#entities.has(id);
  }

  /** For a version that is not known, the current one of its record stands in. */
  outline(id: string): Outline | null {
    const outline = this.#outlines.get(id);
    if (outline && isHandle(id)) return outline; // versions never change, so nobody depends on it
    const current = this.entity(id)?.current[0] ?? '';
    return outline ?? this.#outlines.get(current) ?? null;
  }

  rootOf(id: string): string {
    return this.#outlines.has(id) ? id.slice(0, idLength) : rootOf(id);
  }

  entity(id: string): Entity | null {
    const root = this.rootOf(id);
    this.#derived.use(root);
    return this.#entities.get(root) ?? null;
  }

  entities(type: string, { includeRemoved = false } = {}): readonly Entity[] {
    this.#derived.use(`type:${type}`);
    this.#byType ??= Map.groupBy(this.#entities.values(), (entity) => entity.type);
    const entities = this.#byType.get(type) ?? [];
    return includeRemoved ? entities : entities.filter(({ removed }) => !removed);
  }

  /** The versions and records whose outline has this type. */
  ofType(type: string): readonly string[] {
    this.#derived.use(`type:${type}`);
    const outlines = this.#outlines.entries().filter(([, outline]) => outline.type === type);
    return Array.from(outlines, ([id]) => id);
  }

  /** The versions that cite exactly this version, or this record as it stands. */
  citedBy(id: string): readonly string[] {
    return this.citersOf(id).filter((version) => this.#outlines.get(version)?.cites.includes(id));
  }

  /** The versions, of one type or of any, that cite any version of a record. */
  citersOf(id: string, type?: string): readonly string[] {
    const root = this.rootOf(id);
    this.#derived.use(type ? `cited:${root}:${type}` : `cited:${root}`);
    this.#citers ??= this.#findCiters();
    const citers = this.#citers.of(root);
    return type ? citers.filter((version) => this.#outlines.get(version)?.type === type) : citers;
  }

  /** What a version rests on that has changed since. */
  stale(id: string): readonly { cited: string; current: readonly string[] }[] {
    const bases = this.outline(id)?.bases ?? [];
    const compared = bases.map((cited) => ({ cited, current: this.entity(cited)?.current ?? [] }));
    return compared.filter(({ cited, current }) => !current.includes(cited));
  }

  /** Whether its bases lead to a material or to a finished execution. */
  grounded(id: string): boolean {
    const reached = new Set([id]);
    const isGrounded = this.#reachesGround(reached);
    // What is found about versions stays true, for they and what they cite never change.
    if ([...reached].every((next) => isHandle(next) && this.#outlines.has(next))) {
      for (const next of isGrounded ? [id] : reached) this.#grounds.set(next, isGrounded);
    }
    return isGrounded;
  }

  executions(): readonly { start: string; task?: string; ends: readonly string[] }[] {
    return this.entities('execution').map(({ id, current }) => {
      const { task, state } = this.outline(current[0] ?? id) ?? {};
      return { start: id, task, ends: state === 'running' ? [] : current };
    });
  }

  /** Takes in a version outside the history that somebody cites. */
  add(version: string, outline: Outline): void {
    this.#outlines.set(version, outline);
    for (const record of this.#recordsCitedBy(version)) this.#citers?.add(record, version);
  }

  /**
   * The keys for `derived.change` when these records differ between a graph and the one that takes
   * its place, which also takes over what the old one has indexed.
   */
  static changes(
    ids: Iterable<string>,
    [before, after]: readonly [YarexGraph, YarexGraph],
  ): string[] {
    after.#citers = before.#citers;
    before.#citers = null;
    const keys = new Set<string>();
    for (const id of ids) {
      const old = before.#entities.get(id);
      const now = after.#entities.get(id);
      keys.add(id);
      for (const entity of [old, now]) if (entity) keys.add(`type:${entity.type}`);
      const versions = new Set(now?.versions);
      for (const version of versions.symmetricDifference(new Set(old?.versions))) {
        const isNew = versions.has(version);
        const graph = isNew ? after : before;
        const type = graph.#outlines.get(version)?.type;
        for (const record of graph.#recordsCitedBy(version)) {
          keys.add(`cited:${record}`).add(`cited:${record}:${type}`);
          if (isNew) after.#citers?.add(record, version);
          else after.#citers?.delete(record, version);
        }
      }
    }
    return [...keys];
  }

  #reachesGround(reached: Set<string>): boolean {
    for (const next of reached) {
      const known = this.#grounds.get(next);
      const { type, bases = [] } = this.outline(next) ?? {};
      if (known || type === 'material' || type === 'execution-end') return true;
      if (known === undefined) for (const base of bases) reached.add(base); // the loop reaches them too
    }
    return false;
  }

  #findCiters(): Citers {
    const citers = new Citers();
    // What lies in the working tree cites what its newest version cites.
    for (const version of this.#outlines.keys().filter(isHandle)) {
      for (const record of this.#recordsCitedBy(version)) citers.add(record, version);
    }
    return citers;
  }

  #recordsCitedBy(version: string): string[] {
    const cites = this.#outlines.get(version)?.cites ?? [];
    return cites.map((cited) => cited.slice(0, idLength));
  }
}

/** A version handle begins with the id of its record. */
const idLength = 36;
const isHandle = (id: string) => id.length > idLength;
