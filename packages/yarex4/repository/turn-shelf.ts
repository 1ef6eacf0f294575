import { join } from 'node:path';
import { Journal } from '#system/journal';
import { freezeDeep } from '#yarex4/freeze';
import type { DocumentCache } from './document-cache.ts';

type ShelvedTurn = readonly [oid: string, turn: object];

/**
 * The turns of a project without their transcripts, kept beside it from one opening to the next: to
 * read gigabytes of transcripts each time would take longer than all the rest.
 */
export class TurnShelf {
  readonly #documents: DocumentCache;
  readonly #journal: Journal<ShelvedTurn>;
  #shelved: Set<string> | undefined;

  constructor(directory: string, documents: DocumentCache) {
    this.#documents = documents;
    this.#journal = new Journal(join(directory, '.sylvent/state/turns.jsonl'));
  }

  /** What is shelved, by the ids that the turns have in git; nothing when it was taken before. */
  async take(): Promise<ReadonlyMap<string, object>> {
    if (this.#shelved) return new Map();
    const turns = new Map(await this.#journal.read().catch(() => [])); // then git has them
    this.#shelved = new Set(turns.keys());
    for (const [oid, turn] of turns) this.#documents.keep(oid, freezeDeep(turn));
    return turns;
  }

  /** Shelves the turns of a commit that are not there yet; clears out when most are outdated. */
  async put(turns: ReadonlyMap<string, object>): Promise<void> {
    const shelved = this.#shelved ?? new Set();
    const added = [...turns].filter(([oid]) => !shelved.has(oid));
    if (added.length === 0) return;
    const outdated = shelved.size + added.length > 2 * turns.size + 100;
    this.#shelved = outdated ? new Set(turns.keys()) : shelved.union(turns);
    const write = outdated ? this.#journal.replace(turns) : this.#journal.append(added);
    await write.catch(() => {}); // on a disk that cannot be written, opening merely takes longer
  }
}
