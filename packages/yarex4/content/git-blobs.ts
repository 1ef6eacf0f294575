import type { Git } from '#yarex4/git';
import type { Visit } from './size-index.ts';

/** Visits every version of every file that git has on this machine, by its id. */
export async function visitBlobs(git: Git, visit: Visit): Promise<void> {
  const format = '--batch-check=%(objecttype) %(objectsize) %(objectname)';
  const list = ['cat-file', '--batch-all-objects', '--unordered', format];
  for await (const line of git.lines(list)) {
    const [type, size, oid = ''] = line.split(' ');
    if (type === 'blob') visit(oid, Number(size));
  }
}
