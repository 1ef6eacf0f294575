import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { runLimited } from '#base/run-limited';
import { Journal } from '#system/journal';
import { readStats } from '#system/read-stats';
import { freezeDeep } from '#yarex4/freeze';
import type { TreeEntry } from '#yarex4/git';
import { metadataLimitBytes } from '#yarex4/safe-path';
import { blobId, type DocumentCache } from './document-cache.ts';

type ShelvedTurn = readonly [oid: string, turn: object];

/**
 * The turns of a project without their transcripts, kept beside it from one opening to the next: to
 * read gigabytes of transcripts each time would take longer than all the rest.
 */
export class TurnShelf {
  readonly #directory: string;
  readonly #documents: DocumentCache;
  readonly #journal: Journal<ShelvedTurn>;
  #shelved: Set<string> | undefined;

  constructor(directory: string, documents: DocumentCache) {
    this.#directory = directory;
    this.#documents = documents;
    this.#journal = new Journal(join(directory, '.sylvent/state/turns.jsonl'));
  }

  /** Those of these turns that need not be asked of git, by their ids there. */
  async take(turns: readonly TreeEntry[]): Promise<ReadonlyMap<string, object>> {
    const taken = new Map(this.#shelved ? [] : await this.#readJournal());
    const unread = turns.filter(({ oid }) => !this.#documents.find(oid));
    const files = await runLimited(unread, (turn) => this.#readFile(turn), { limit: 8 });
    for (const [index, { oid }] of unread.entries()) {
      const turn = files[index];
      if (turn) taken.set(oid, turn);
    }
    return taken;
  }

  async #readJournal(): Promise<readonly ShelvedTurn[]> {
    const turns = await this.#journal.read().catch(() => []); // then they are read anew
    this.#shelved = new Set(turns.map(([oid]) => oid));
    for (const [oid, turn] of turns) this.#documents.keep(oid, freezeDeep(turn));
    return turns;
  }

  /** Git takes several times as long to unpack a turn whose file lies there unchanged. */
  async #readFile({ path, oid }: TreeEntry): Promise<object | null> {
    try {
      const file = join(this.#directory, path);
      if ((await readStats(file)).size > metadataLimitBytes) return null;
      const bytes = await readFile(file);
      const isSame = blobId(bytes, oid.length === 40 ? 'sha1' : 'sha256') === oid;
      return isSame ? (this.#documents.read(oid, bytes) as object | null) : null;
    } catch {
      return null; // git has it, and whoever reads it there is told what is wrong with it
    }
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
