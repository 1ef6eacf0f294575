import { readdir, realpath, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { dirname } from 'node:path/posix';
import { isHash } from '#core/record-values';
import type { ResearchRoom } from '#research/research-room';
import { sanitizeRelativeArtifactPath } from '#research/working-names';
import { digestFile } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { safePath } from '#yarex4/safe-path';
import { type Context, isType } from '#yarex4/types';
import { type Ledger, type MaterialCopy, readLedger } from './ledger.ts';

type Room = Pick<ResearchRoom, 'core' | 'context'>;

/**
 * Removes, once, the copies that format 4 left in `papers/` and `experiments/`: those that nobody
 * changed, names or tracks, and that lie elsewhere as well. Returns how many went.
 */
export async function removeOldCopies(room: Room, ledger: Ledger): Promise<number> {
  const archived = ledger.cleanedYarex41 ? [] : await readArchivedLedgers(room.core.directory);
  const copies = listCopies([...archived, ledger], room.context);
  let removed = 0;
  if (copies.size > 0) {
    try {
      await keepCited(copies, room);
    } catch {
      return 0; // nobody knows what is needed: the next time will tell
    }
    for (const copy of copies.values()) if (await removeCopy(room, copy)) removed++;
  }
  const nothing = { materials: {}, experimentDirs: {}, runs: {} };
  Object.assign(ledger, nothing, { version: 2, cleanedYarex41: true });
  return removed;
}

async function readArchivedLedgers(directory: string): Promise<Ledger[]> {
  const archive = join(directory, '.sylvent/archive-v4');
  const stamps = (await readdir(archive).catch(nothingIfMissing)) ?? [];
  return Promise.all(
    stamps.sort().map((stamp) => readLedger(join(archive, stamp, 'working-tree.json'))),
  );
}

/** The copies that the ledgers know of, by comparable path. */
function listCopies(ledgers: readonly Ledger[], context: Context): Map<string, MaterialCopy> {
  const copies = new Map<string, MaterialCopy>();
  const add = (relPath: string, sha256: string) => {
    const isOurs = /^(?:papers|experiments)\//.test(relPath) && isHash(sha256);
    if (isOurs) copies.set(comparable(relPath), { relPath, sha256 });
  };
  for (const { materials, experimentDirs, runs } of ledgers) {
    for (const { relPath, sha256 } of Object.values(materials)) add(relPath, sha256);
    for (const [run, { runLabel, exported }] of Object.entries(runs)) {
      const folder = experimentDirs[findExperiment(context, run) ?? ''];
      for (const [output, sha256] of folder ? Object.entries(exported) : []) {
        add(`experiments/${folder}/${runLabel}/${sanitizeRelativeArtifactPath(output)}`, sha256);
      }
    }
  }
  return copies;
}

/** An experiment has the id of its task. */
function findExperiment({ records }: Context, run: string): string | null {
  const execution = records.get(run);
  if (!isType(execution, 'execution')) return null;
  const task = execution.refs.find(({ key }) => key === execution.body.task)?.target;
  return task?.kind === 'record' ? task.id : null;
}

/** Takes out whatever a document of the research names, and what git tracks. */
async function keepCited(
  copies: Map<string, MaterialCopy>,
  { core, context }: Room,
): Promise<void> {
  const keep = (path: string) => copies.delete(comparable(path));
  forEachText([...context.records.values()], keep);
  for (const { meta, turns } of context.conversations.values()) {
    forEachText([meta, ...turns.values()], keep);
  }
  for await (const path of core.git.lines(['ls-files', '-z'], { separator: '\0' })) keep(path);
}

function forEachText(value: unknown, visit: (text: string) => void): void {
  if (typeof value === 'string') visit(value);
  else if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) forEachText(member, visit);
  }
}

/** Most disks take `A.pdf` for `a.pdf`, and old documents write the paths of Windows. */
function comparable(path: string): string {
  return path.replaceAll('\\', '/').replace(/^\/+/, '').normalize('NFC').toLowerCase();
}

async function removeCopy({ core }: Room, { relPath, sha256 }: MaterialCopy): Promise<boolean> {
  try {
    const file = await safePath(core.directory, relPath);
    const found = await digestFile(file);
    if (found.sha256 !== sha256) return false;
    const target = { kind: 'file', digest: `sha256:${sha256}`, size: found.byteSize } as const;
    const options = { preferCache: true, allLocations: false };
    const { path: other } = await core.content.locate(target, options);
    if (!other || (await realpath(other)) === (await realpath(file))) return false;
    await rm(file);
  } catch {
    return false; // it has gone, or is not ours to touch
  }
  await removeEmptyFolders(core.directory, dirname(relPath));
  return true;
}

async function removeEmptyFolders(directory: string, folder: string): Promise<void> {
  if (folder === '.') return;
  const path = join(directory, folder);
  try {
    const names = await readdir(path);
    if (names.some((name) => name !== '.DS_Store')) return;
    await rm(join(path, '.DS_Store'), { force: true });
    await rmdir(path);
  } catch {
    return; // an empty folder does no harm
  }
  await removeEmptyFolders(directory, dirname(folder));
}
