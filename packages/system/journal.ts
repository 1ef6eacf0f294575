import { appendFile, mkdir, readFile, truncate } from 'node:fs/promises';
import { dirname } from 'node:path';
import { nothingIfMissing } from './nothing-if-missing.ts';
import { writeAtomic } from './write-file.ts';

/**
 * A private file of JSON lines that grows with what it follows. It only saves work: what a crash or
 * another program left unreadable is cut off, with all that follows, and found out anew.
 */
export class Journal<Entry> {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  async read(): Promise<Entry[]> {
    const bytes = await readFile(this.#file).catch(nothingIfMissing);
    if (!bytes) return [];
    const entries: Entry[] = [];
    let at = 0;
    for (let end = bytes.indexOf('\n'); end >= 0; end = bytes.indexOf('\n', at)) {
      try {
        entries.push(JSON.parse(bytes.toString('utf8', at, end)));
      } catch {
        break;
      }
      at = end + 1;
    }
    if (at < bytes.length) await truncate(this.#file, at);
    return entries;
  }

  async append(entries: Iterable<Entry>): Promise<void> {
    await mkdir(dirname(this.#file), { recursive: true });
    await appendFile(this.#file, toLines(entries), { mode: 0o600 });
  }

  async replace(entries: Iterable<Entry>): Promise<void> {
    await writeAtomic(this.#file, toLines(entries), 0o600);
  }
}

function toLines(entries: Iterable<unknown>): string {
  return Array.from(entries, (entry) => `${JSON.stringify(entry)}\n`).join('');
}
