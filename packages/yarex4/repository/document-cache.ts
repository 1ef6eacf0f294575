import { createHash } from 'node:crypto';
import { freezeDeep } from '#yarex4/freeze';
import { parseJson } from '#yarex4/strict-json';
import { transcriptKeys } from './transcript.ts';

/**
 * Parsed documents by the git id of their bytes, so that every commit and the working tree share
 * what they have in common. A document lives as long as some reader holds it.
 */
export class DocumentCache {
  readonly #documents = new Map<string, WeakRef<object>>();
  readonly #collected = new FinalizationRegistry<string>((oid) => {
    if (!this.#documents.get(oid)?.deref()) this.#documents.delete(oid);
  });

  find(oid: string): object | undefined {
    return this.#documents.get(oid)?.deref();
  }

  /** The frozen document that the bytes of git object `oid` hold; a turn without its transcript. */
  read(oid: string, bytes: Uint8Array): unknown {
    const known = this.find(oid);
    if (known) return known;
    const document = freezeDeep(parseJson(bytes, { without: transcriptKeys }));
    if (typeof document === 'object' && document !== null) this.keep(oid, document);
    return document;
  }

  /** Spares the first reader of `oid` from reading what was just written. */
  keep(oid: string, document: object): void {
    this.#documents.set(oid, new WeakRef(document));
    this.#collected.register(document, oid);
  }
}

/** The id under which git stores these bytes. */
export function blobId(bytes: Uint8Array, format: 'sha1' | 'sha256'): string {
  return createHash(format).update(`blob ${bytes.length}\0`).update(bytes).digest('hex');
}
