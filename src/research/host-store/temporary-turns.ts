/*
 * Keeps turns as JSON files in one folder, with a map in memory that answers the synchronous
 * lookups. The map knows a turn once load or write has taken it in, so load has to finish before
 * older turns can be found. The map's copies lack the response's timeline; readTurn goes back to
 * the file for the whole turn.
 */
import { readdir, readFile } from 'node:fs/promises';
import { runLimited } from '#base/run-limited';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import { json } from '#yarex4/format';
import { freezeDeep } from '#yarex4/freeze';
import { safePath } from '#yarex4/safe-path';
import { parseJson } from '#yarex4/strict-json';
import type { Turn } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';

const folder = '.sylvent/ephemeral-conversations';

/** Turns that shall leave no trace in the research: private files of this machine. */
export class TemporaryTurns {
  readonly #directory: string;
  readonly #turns = new Map<string, Turn>();

  constructor(directory: string) {
    this.#directory = directory;
  }

  async load(): Promise<void> {
    const path = await safePath(this.#directory, folder, { allowDirectory: true });
    const names = (await readdir(path).catch(nothingIfMissing)) ?? [];
    // Names of another form are passed over; the captured part before .json becomes the id.
    const ids = names.flatMap((name) => /^([0-9a-f-]+)\.json$/.exec(name)?.[1] ?? []);
    const take = async (id: string) => this.#take(id, await this.#readBytes(id));
    // One that is damaged stays where it is, and the others can be read.
    await runLimited(ids, (id) => take(id).catch(() => {}), { limit: 16 });
  }

  has(id: string): boolean {
    return this.#turns.has(id);
  }

  /** Without the transcript, as the contexts of the repository have their turns. */
  get(id: string): Turn | undefined {
    return this.#turns.get(id);
  }

  all(): Iterable<Turn> {
    return this.#turns.values();
  }

  async readTurn({ id }: { readonly id: string }): Promise<Turn> {
    return freezeDeep(parseJson(await this.#readBytes(id)) as Turn);
  }

  async write(turn: Turn): Promise<void> {
    // Validation comes before the disk is touched, and the map follows the file: if writing fails,
    // lookups still give the former state. Mode 0o600 lets just the owner read and write the file.
    const bytes = Buffer.from(json(validateFormat(turn)));
    const file = await safePath(this.#directory, pathOf(turn.id), { parents: true });
    await writeAtomic(file, bytes, 0o600);
    this.#take(turn.id, bytes);
  }

  async #readBytes(id: string): Promise<Buffer> {
    return readFile(await safePath(this.#directory, pathOf(id)));
  }

  #take(id: string, bytes: Uint8Array): void {
    const turn = freezeDeep(parseJson(bytes, { without: ['response', 'timeline'] }) as Turn);
    // A file whose turn bears another id than its name is left out of the map.
    if (validateFormat(turn).id === id) this.#turns.set(id, turn);
  }
}

function pathOf(id: string): string {
  return `${folder}/${id}.json`;
}
