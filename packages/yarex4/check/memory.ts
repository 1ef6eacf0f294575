import { isFrozenDeep } from '#yarex4/freeze';
import type { Context, YarexRecord } from '#yarex4/types';
import type { CheckedRepository, Citation } from './checked-repository.ts';
import type { Findings } from './findings.ts';
import type { PinLists } from './pins.ts';

type Records = Context['records'];

const memories = new WeakMap<CheckedRepository, CheckMemory>();

/**
 * What a check found and the next one would find again, so that a change in a large research costs
 * one record: a cited version never changes, and what was found about a record holds as long as it
 * points to the very same objects.
 */
export class CheckMemory {
  readonly citations = new Map<string, Citation>();
  /** What keeps the cited commits: when one of these is gone, nothing here is certain. */
  readonly pins = new Map<string, string>();
  readonly #records = new WeakMap<
    YarexRecord,
    { findings: Findings; targets: readonly YarexRecord[] }
  >();

  static async of(repository: CheckedRepository, pinLists: PinLists): Promise<CheckMemory> {
    const known = memories.get(repository);
    if (known && (await known.#isCertain(repository, pinLists))) return known;
    const memory = new CheckMemory();
    memories.set(repository, memory);
    return memory;
  }

  static forget(repository: CheckedRepository): void {
    memories.delete(repository);
  }

  find(record: YarexRecord, records: Records): Findings | undefined {
    const known = this.#records.get(record);
    return known?.targets.every((target) => records.get(target.id) === target)
      ? known.findings
      : undefined;
  }

  keep(record: YarexRecord, { findings, records }: { findings: Findings; records: Records }): void {
    if (!findings.lasting || !isFrozenDeep(record)) return;
    const targets: YarexRecord[] = [];
    for (const { target } of record.refs) {
      if (target.kind === 'file' || target.revision) continue;
      const current = records.get(target.id);
      if (!current || !isFrozenDeep(current)) return;
      targets.push(current);
    }
    this.#records.set(record, { findings, targets });
  }

  async #isCertain(repository: CheckedRepository, pinLists: PinLists): Promise<boolean> {
    if (this.pins.size === 0) return true;
    const pins = await pinLists.read(repository);
    return this.pins.entries().every(([name, commit]) => pins.get(name) === commit);
  }
}
