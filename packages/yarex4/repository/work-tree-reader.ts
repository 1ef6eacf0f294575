import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { readWorkFile } from '#yarex4/safe-path';
import type { Context, Revision } from '#yarex4/types';
import { ContextBuilder } from './context-builder.ts';
import { blobId } from './document-cache.ts';
import type { CommitSource } from './load-commit.ts';
import { isMetadata } from './metadata-paths.ts';

/**
 * Reads the record as it lies in the working tree: that of HEAD, and on top of it the files that
 * differ. Git finds these in a fraction of the time that it takes to look at each file from here.
 */
export class WorkTreeReader {
  readonly #source: CommitSource;
  readonly #readCommit: (revision: Revision) => Promise<Context>;
  #seen: Revision | null | undefined;
  #last: Context | undefined;

  constructor(source: CommitSource, readCommit: (revision: Revision) => Promise<Context>) {
    this.#source = source;
    this.#readCommit = readCommit;
  }

  /** The same object as long as nothing changes. */
  async load(): Promise<Context> {
    const { git } = this.#source;
    const head = await git.revision();
    await assertFolders(git.directory);
    // Once per commit git may note what it looked at, else it would look closely every time.
    const changed = await git.changes(['yarex'], { inPassing: this.#seen === head });
    this.#seen = head;
    if ((await git.revision()) !== head) return this.load(); // compared with another commit
    const names = changed.filter(isMetadata);
    const files = await runLimited(names, (name) => this.#read(name), { limit: 64 });
    const workStamp = [head, ...files.map(({ name, stamp }) => `${name}\0${stamp}`)].join('\n');
    if (this.#last?.workStamp === workStamp) return this.#last;
    const builder = new ContextBuilder(head ? await this.#readCommit(head) : undefined);
    for (const { name, read } of files) {
      builder.remove(name);
      if (read) builder.add(name, read);
    }
    const context = { ...builder.finish(null), workStamp };
    this.#last = context;
    return context;
  }

  /** What to make of a file, and a stamp that changes with it. */
  async #read(name: string): Promise<WorkFile> {
    const { git, documents } = this.#source;
    try {
      const bytes = await readWorkFile(git.directory, name).catch(nothingIfMissing);
      if (!bytes) return { name, stamp: 'removed' };
      const oid = blobId(bytes, await git.objectFormat());
      return { name, stamp: oid, read: () => documents.read(oid, bytes) };
    } catch (error) {
      const refuse = () => {
        throw error;
      };
      return { name, stamp: String(error), read: refuse };
    }
  }
}

interface WorkFile {
  readonly name: string;
  readonly stamp: string;
  /** Missing where the file is. */
  readonly read?: () => unknown;
}

/** A link in place of a folder could lead out of the project. */
async function assertFolders(directory: string): Promise<void> {
  for (const [folder, refusal] of Object.entries(folders)) {
    const entry = await lstat(join(directory, folder)).catch(nothingIfMissing);
    if (entry && !entry.isDirectory()) throw failure('E_PATH', refusal);
  }
}

const folders = {
  'yarex/records': '元数据目录不是普通目录。',
  'yarex/canvases': '元数据目录不是普通目录。',
  'yarex/conversations': '对话目录不是普通目录。',
};
