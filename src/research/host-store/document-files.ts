import { cutText } from '#base/cut-text';
import type { ObjectStore } from '#core/object-store';
import { isHash } from '#core/record-values';
import { archive } from '#research/files/archive';
import type { YarexObjects } from '#research/files/file-index';
import type { FileTarget, Reference } from '#yarex4/types';

export interface FilePlaces {
  /** The files of the workspace, by content. */
  readonly objects: YarexObjects;
  /** Logs, prompts and copies, which stay on this machine. */
  readonly logs: ObjectStore;
}

interface FileOptions {
  readonly path: string;
  readonly mediaType: string;
  /** Gets a number when it ends in a hyphen. */
  readonly key: string;
  readonly rel: string;
}

/** Keeps in the workspace what is too long for a document, and gathers its references to that. */
export class DocumentFiles {
  readonly refs: Reference[];
  readonly #places: FilePlaces;

  constructor(places: FilePlaces, refs: readonly Reference[] = []) {
    this.#places = places;
    this.refs = [...refs];
  }

  async place(bytes: Uint8Array, { key, rel, path, mediaType }: FileOptions): Promise<FileTarget> {
    const target = await archive(this.#places, bytes, { preferredPath: path, mediaType });
    const number = key.endsWith('-') ? this.refs.length + 1 : '';
    this.refs.push({ key: `${key}${number}`, rel, target });
    return target;
  }

  /** Null when this machine does not have the bytes. */
  async placeStored(hash: unknown, options: FileOptions): Promise<FileTarget | null> {
    const bytes = await readStored(this.#places.logs, hash);
    return bytes && this.place(bytes, options);
  }

  /** The text as the document holds it, and the file that has all of it when that is not enough. */
  async keepText(text: string, options: FileOptions): Promise<{ text: string; file?: FileTarget }> {
    const bytes = Buffer.from(text);
    if (bytes.length <= inlineLimitBytes) return { text };
    return { text: cutText(text, 16_000), file: await this.place(bytes, options) };
  }
}

const inlineLimitBytes = 512 * 1024;

/** Null where the bytes are not on this machine, or no longer what they were. */
export async function readStored(logs: ObjectStore, hash: unknown): Promise<Buffer | null> {
  return isHash(hash) ? logs.read(hash).catch(() => null) : null;
}
