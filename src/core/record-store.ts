import { readFile } from 'node:fs/promises';
import { exists, hashPattern, listShards, sha256, shardPath, writeOnce } from './files.ts';
import {
  encodeRecord,
  type PrivateRecord,
  recordFormat,
  validateRecord,
} from './private-record.ts';

/** Private records in a folder, one unchanging file each, named by the hash of its bytes. */
export class RecordStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  file(id: string): string {
    if (!hashPattern.test(id)) throw new Error('记录号无效。');
    return shardPath(this.#folder, id, '.json');
  }

  async write(record: PrivateRecord): Promise<string> {
    const bytes = encodeRecord(validateRecord(record));
    const id = sha256(bytes);
    await writeOnce(this.file(id), bytes);
    return id;
  }

  async has(id: string): Promise<boolean> {
    return exists(this.file(id));
  }

  /** A record of another format is handed out as it is, for the caller to show. */
  async read(id: string): Promise<Readonly<Record<string, unknown>>> {
    const bytes = await readFile(this.file(id));
    if (sha256(bytes) !== id) throw new Error(`记录已损坏：${id}`);
    const record = JSON.parse(bytes.toString());
    if (record.format === recordFormat) validateRecord(record);
    return record;
  }

  async ids(): Promise<string[]> {
    return listShards(this.#folder, '.json');
  }
}
