import { readFile, rm } from 'node:fs/promises';
import { messageOf } from '#base/failure';
import { followLinks } from '#config/json-files';
import { runAlone } from '#core/run-alone';
import type { Site } from '#rules/sites/sites';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import { findCurrent, type StoredAccount, type StoredAccounts } from './accounts.ts';
import { formatAccounts, parseAccounts, unreadable } from './session-format.ts';

/** The file with the sessions of this user. Other processes change it too, so nothing is cached. */
export class SessionFile {
  readonly path: string;
  readonly #sites: readonly Site[];
  readonly #signal: AbortSignal;
  #current: StoredAccount | null = null;

  constructor(path: string, { sites, signal }: { sites: readonly Site[]; signal: AbortSignal }) {
    this.path = path;
    this.#sites = sites;
    this.#signal = signal;
  }

  /** Who was signed in when the file was last read or written. */
  get current(): StoredAccount | null {
    return this.#current;
  }

  async read(): Promise<StoredAccounts> {
    const text = await readFile(this.path, 'utf8')
      .catch(nothingIfMissing)
      .catch((cause) => {
        throw unreadable(messageOf(cause), cause);
      });
    return this.#follow(parseAccounts(text, this.#sites));
  }

  /**
   * Lets `edit` change what the file holds now, while nobody else writes it. It cannot wait: no
   * website may hold up the other processes.
   */
  async change<Result>(edit: (all: StoredAccounts) => Result): Promise<Result> {
    const file = await followLinks(this.path);
    const task = async () => {
      const all = await this.read();
      this.#signal.throwIfAborted();
      const before = formatAccounts(all);
      const result = edit(all);
      const after = formatAccounts(all);
      if (after === before) return result;
      await (after === null ? rm(file, { force: true }) : writeAtomic(file, after, 0o600));
      this.#follow(all);
      return result;
    };
    return runAlone(file, { what: '账号连接文件', task });
  }

  #follow(all: StoredAccounts): StoredAccounts {
    this.#current = findCurrent(all);
    return all;
  }
}
