import { readFile, rm } from 'node:fs/promises';
import {
  adoptFile,
  type ByteIdentity,
  digestFile,
  exists,
  hashPattern,
  listShards,
  sha256,
  shardPath,
  writeOnce,
} from './files.ts';

export interface ObjectPlaces {
  /** The store's own folders. */
  readonly directories: readonly [string, ...string[]];
  /** Chooses the own folder for new bytes; without it they go to the first. */
  readonly placement?: (identity: ByteIdentity) => string;
  /** Searched after the own folders, and never changed. */
  readonly readOnly?: readonly string[];
  /** For files on their way in; on the file system of the own folders. */
  readonly staging: string;
  /** Asked last. */
  readonly fallback?: { find(hash: string): Promise<string | null> };
}

/** Bytes of any kind, each stored once under its SHA-256 and never changed. */
export class ObjectStore {
  readonly #places: ObjectPlaces;

  constructor(places: ObjectPlaces) {
    this.#places = places;
  }

  async put(bytes: Uint8Array): Promise<ByteIdentity> {
    const identity = { sha256: sha256(bytes), byteSize: bytes.length };
    if (!(await this.find(identity.sha256))) await writeOnce(this.#target(identity), bytes);
    return identity;
  }

  async putFile(source: string): Promise<ByteIdentity> {
    const identity = await adoptFile(source, {
      staging: this.#places.staging,
      targetFor: (copy) => this.#target(copy),
    });
    const placed = this.#target(identity);
    const others = this.#files(identity.sha256).filter((file) => file !== placed);
    if (await findExisting(others)) await rm(placed, { force: true }); // one copy is enough
    return identity;
  }

  /** The path of a local copy. */
  async find(hash: string): Promise<string | null> {
    return (
      (await findExisting(this.#files(hash))) ?? (await this.#places.fallback?.find(hash)) ?? null
    );
  }

  async read(hash: string): Promise<Buffer> {
    const file = await this.find(hash);
    if (!file) throw new Error(`字节不在本机：${hash}`);
    const bytes = await readFile(file);
    if (sha256(bytes) !== hash) throw new Error(`字节已损坏：${hash}`);
    return bytes;
  }

  async intact(hash: string): Promise<boolean> {
    const file = await this.find(hash);
    return file !== null && (await digestFile(file)).sha256 === hash;
  }

  /** The hashes in the own folders. */
  async own(): Promise<string[]> {
    const lists = await Promise.all(this.#places.directories.map((folder) => listShards(folder)));
    return [...new Set(lists.flat())];
  }

  /** Erases the bytes from the own folders and tells whether there were any. */
  async drop(hash: string): Promise<boolean> {
    let dropped = false;
    for (const file of filesOf(hash, this.#places.directories)) {
      if (!(await exists(file))) continue;
      await rm(file, { force: true });
      dropped = true;
    }
    return dropped;
  }

  #target(identity: ByteIdentity): string {
    const { directories, placement } = this.#places;
    return shardPath(placement?.(identity) ?? directories[0], identity.sha256);
  }

  #files(hash: string): string[] {
    const { directories, readOnly = [] } = this.#places;
    return filesOf(hash, [...directories, ...readOnly]);
  }
}

function filesOf(hash: string, folders: readonly string[]): string[] {
  if (!hashPattern.test(hash)) throw new Error('字节哈希无效。');
  return folders.map((folder) => shardPath(folder, hash));
}

async function findExisting(files: readonly string[]): Promise<string | null> {
  for (const file of files) {
    if (await exists(file)) return file;
  }
  return null;
}
