import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { nothingIfMissing } from '#system/nothing-if-missing';

const hashPattern = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

/**
 * The commit of HEAD read from `.git` itself, for starting git takes long on Windows. Null is a
 * branch without commits; undefined is a layout that only git understands.
 */
export async function readHead(directory: string): Promise<string | null | undefined> {
  const folder = join(directory, '.git');
  const [head, reftable] = await Promise.all([
    readText(join(folder, 'HEAD')),
    lstat(join(folder, 'reftable')).catch(nothingIfMissing),
  ]);
  if (head === null || reftable) return undefined; // a linked work tree, or another way to store references
  if (hashPattern.test(head)) return head;
  const branch = /^ref: (refs\/heads\/\S+)$/.exec(head)?.[1];
  if (!branch || branch.split('/').some((part) => part === '' || part === '..')) return undefined;
  const loose = await readText(join(folder, branch));
  if (loose !== null) return hashPattern.test(loose) ? loose : undefined;
  const packed = (await readText(join(folder, 'packed-refs'))) ?? '';
  for (const line of packed.split('\n')) {
    const [hash = '', name] = line.split(' ');
    if (name === branch && hashPattern.test(hash)) return hash;
  }
  return null;
}

async function readText(file: string): Promise<string | null> {
  const text = await readFile(file, 'utf8').catch(nothingIfMissing);
  return text === null ? null : text.trim();
}
