import { type Dirent, lstat } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { failure } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { byteOrder } from '#yarex4/format';
import type { Git } from '#yarex4/git';
import { readWorkFile, safePath } from '#yarex4/safe-path';
import type { Context } from '#yarex4/types';
import { assertReadable, ContextBuilder } from './context-builder.ts';
import { blobId, type DocumentCache } from './document-cache.ts';
import type { CommitSource } from './load-commit.ts';
import { manifestPath } from './metadata-paths.ts';

/** Reads the record as it lies in the working tree; opens only files that changed since. */
export class WorkTreeReader {
  readonly #git: Git;
  readonly #documents: DocumentCache;
  #files = new Map<string, WorkFile>();

  constructor({ git, documents }: CommitSource) {
    this.#git = git;
    this.#documents = documents;
  }

  async load(): Promise<Context> {
    const { directory } = this.#git;
    await readWorkFile(directory, manifestPath); // without it there is no research to speak of
    const format = await this.#git.objectFormat();
    const names = [manifestPath, ...(await listFiles(directory))];
    const read = (name: string) => this.#read(name, format).catch((error: Error) => error);
    const found = await runLimited(names, read, { limit: 200 }); // a process can open only so many
    const files = new Map<string, WorkFile>();
    const builder = new ContextBuilder();
    for (const [index, name] of names.entries()) {
      builder.add(name, () => {
        const file = found[index];
        if (!file || file instanceof Error) throw file;
        files.set(name, file);
        return file.document;
      });
    }
    this.#files = files;
    const context = builder.finish(null);
    if (context.issues.length > 0) return context;
    const stamps = Array.from(files, ([name, { stamp }]) => `${name}\0${stamp}`);
    return { ...context, workStamp: stamps.join('\n') };
  }

  async #read(name: string, format: 'sha1' | 'sha256'): Promise<WorkFile> {
    const file = join(this.#git.directory, name);
    const stats = await readStats(file, { bigint: true });
    if (!stats.isFile()) await safePath(this.#git.directory, name); // refuses it
    assertReadable(name, stats.size);
    const { dev, ino, size, mtimeNs, ctimeNs } = stats;
    const stamp = `${dev}:${ino}:${size}:${mtimeNs}:${ctimeNs}`;
    const known = this.#files.get(name);
    if (known?.stamp === stamp) return known;
    const bytes = await readFile(file);
    return { stamp, document: this.#documents.read(blobId(bytes, format), bytes) };
  }
}

interface WorkFile {
  readonly stamp: string;
  readonly document: unknown;
}

/** A fifth of the time that `lstat` of `node:fs/promises` takes, which counts with 10,000 files. */
const readStats = promisify(lstat);

/** The metadata files beside the manifest, folder by folder in byte order. */
async function listFiles(directory: string): Promise<string[]> {
  const records = await listDocuments(directory, 'yarex/records', '元数据目录不是普通目录。');
  const canvases = await listDocuments(directory, 'yarex/canvases', '元数据目录不是普通目录。');
  const conversations = await listFolder(
    directory,
    'yarex/conversations',
    '对话目录不是普通目录。',
  );
  const turns = conversations
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => listConversation(directory, `yarex/conversations/${name}`));
  return [...records, ...canvases, ...(await Promise.all(turns)).flat()];
}

async function listConversation(directory: string, folder: string): Promise<string[]> {
  const entries = await listFolder(directory, folder, '对话目录不是普通目录。');
  const meta = entries.filter(({ name }) => name === 'conversation.json');
  const turns = await listDocuments(directory, `${folder}/turns`, '轮次目录不是普通目录。');
  return [...meta.map(({ name }) => `${folder}/${name}`), ...turns];
}

async function listDocuments(directory: string, folder: string, refusal: string) {
  const entries = await listFolder(directory, folder, refusal);
  return entries.flatMap(({ name }) => (name.endsWith('.json') ? `${folder}/${name}` : []));
}

/** Empty when there is no such folder; a link in its place could lead out of the project. */
async function listFolder(directory: string, folder: string, refusal: string): Promise<Dirent[]> {
  const path = join(directory, folder);
  const stats = await readStats(path).catch(nothingIfMissing);
  if (!stats) return [];
  if (!stats.isDirectory()) throw failure('E_PATH', refusal);
  const entries = await readdir(path, { withFileTypes: true });
  return entries.sort((a, b) => byteOrder(a.name, b.name));
}
