/*
 * Copies the originals of materials into `papers/` and the outputs of finished runs into
 * `experiments/`. Both paths look a file up by its digest, choose a readable name for it and end
 * in `placeCopy`, which refuses to overwrite. The ledger they share decides what has been dealt
 * with; it is changed in place, and the caller has to save it afterwards. Files are handled one
 * after the other, because each choice of a name depends on the entries and files that came
 * before.
 */
import { constants } from 'node:fs';
import { chmod, copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { basename, parse } from 'node:path/posix';
import { exists } from '#core/files';
import { numberedPath } from '#research/records/documents';
import type { ResearchRoom } from '#research/research-room';
import { sanitizeRelativeArtifactPath, sanitizeWorkingName } from '#research/working-names';
import { digestFile } from '#system/digest';
import type { Board } from '#view/board';
import { safePath } from '#yarex4/safe-path';
import { excludeFromGit } from './git-exclude.ts';
import type { Ledger } from './ledger.ts';

export interface ExperimentSource {
  list(): readonly Experiment[] | Promise<readonly Experiment[]>;
}

/**
 * Only attempts that are not trials, have an `endId` and list files are checked out.
 */
interface Experiment {
  readonly id: string;
  readonly title?: string;
  readonly attempts: readonly {
    readonly id: string;
    readonly mode: string;
    readonly endId?: string | null;
    readonly files?: readonly Output[];
  }[];
}

/**
 * The path is the one that was recorded. It serves as the key in the ledger, and is sanitized
 * before it is used on disk.
 */
interface Output {
  readonly path: string;
  readonly sha256: string;
  readonly byteSize?: number;
}

interface CheckOut {
  readonly research: Pick<ResearchRoom, 'core' | 'objects'>;
  readonly ledger: Ledger;
  readonly maxFileBytes: number;
}

type Materials = Pick<Board, 'nodes' | 'supportingMaterials'>;

/**
 * Format 4 keeps files by their digest: people find copies of them in `papers/` and `experiments/`.
 * Each is put there once, whatever becomes of it. Returns how many were.
 */
export async function checkOutFiles({
  board,
  executions,
  ...checkOut
}: CheckOut & { board: Materials; executions?: ExperimentSource }): Promise<number> {
  const experiments = (await executions?.list()) ?? [];
  // The folders are excluded before the first copy lands in them, so that git does not list the
  // copies as new files.
  await excludeFromGit(checkOut.research.core.git, ['/papers/', '/experiments/']);
  let count = 0;
  for (const original of listOriginals(board)) {
    if (await checkOutOriginal(checkOut, original)) count++;
  }
  for (const experiment of experiments) count += await checkOutOutputs(checkOut, experiment);
  return count;
}

/**
 * The key joins the material with its digest: new content under the same material is a new
 * original and gets a copy of its own.
 */
interface Original {
  readonly key: string;
  readonly name: string;
  readonly sha256: string;
  readonly byteSize?: number;
}

/** Neither pages of papers nor what somebody said in a conversation. */
function* listOriginals({ nodes, supportingMaterials = [] }: Materials): Generator<Original> {
  for (const node of [...nodes, ...supportingMaterials]) {
    if (node.kind !== 'material') continue;
    const { sha256, filename, byteSize, origin, pdfPage, readingCopy: copy } = node.material;
    if (pdfPage || origin?.startsWith('said:')) continue;
    const name = filename || node.title || node.id.slice(0, 8);
    if (sha256) yield { key: `mat:${node.id}:${sha256}`, name, sha256, byteSize };
    // A reading copy is yielded even if the material itself has no digest.
    if (!copy?.sha256) continue;
    const key = `rc:${copy.id || node.id}:${copy.sha256}`;
    // Key and name come after the spread to override those of the copy. For `paper.pdf`, a reading
    // copy without a name becomes `paper.reading.md`.
    yield { ...copy, key, name: copy.name || `${parse(name).name || 'paper'}.reading.md` };
  }
}

async function checkOutOriginal(
  { research, ledger, maxFileBytes }: CheckOut,
  { key, name, sha256, byteSize = 0 }: Original,
): Promise<boolean> {
  // Nothing is recorded for a file that is too large or cannot be found, so a later call looks at
  // it again.
  if (ledger.materials[key] || byteSize > maxFileBytes) return false;
  const source = await research.objects.find(sha256);
  if (!source) return false;
  const { directory } = research.core;
  const copies = Object.values(ledger.materials);
  // Names of copies that were deleted since stay taken. Lower case keeps `A.pdf` and `a.pdf` apart
  // on disks that treat them as one.
  const taken = new Set(copies.map(({ relPath }) => basename(relPath).toLowerCase()));
  const path = `papers/${sanitizeWorkingName(name, { fallback: 'material' })}`;
  for (let number = 1; ; number++) {
    const relPath = numberedPath(path, number);
    const present = await exists(join(directory, relPath));
    const isSame = present && (await holds(join(directory, relPath), sha256));
    // A file that already holds this content is accepted as the copy. Otherwise the next number is
    // tried while the name is on disk or in the ledger.
    if (!isSame && (present || taken.has(basename(relPath).toLowerCase()))) continue;
    // The entry is made before copying, so a copy that fails is not tried again.
    ledger.materials[key] = { relPath, sha256 };
    return !isSame && placeCopy(directory, { source, path: relPath });
  }
}

async function checkOutOutputs(
  { research, ledger, maxFileBytes }: CheckOut,
  experiment: Experiment,
): Promise<number> {
  const runs = experiment.attempts.filter(
    ({ mode, endId, files }) => mode !== 'trial' && endId && files?.length,
  );
  if (runs.length === 0) return 0;
  // The folder is chosen once: a later change of the title does not move the results.
  ledger.experimentDirs[experiment.id] ??= chooseFolder(experiment, ledger);
  const folder = `experiments/${ledger.experimentDirs[experiment.id]}`;
  let count = 0;
  for (const [index, { id, files = [] }] of runs.entries()) {
    // A label in the ledger wins over the position, which may shift as attempts are added.
    const { runLabel, exported } = ledger.runs[id] ?? {
      runLabel: `run-${index + 1}`,
      exported: {},
    };
    const done = new Map(Object.entries(exported));
    for (const { path: output, sha256, byteSize = 0 } of files) {
      if (done.has(output)) continue;
      if (byteSize > maxFileBytes) {
        // This counts as done, so the output stays out even if the limit is raised later.
        done.set(output, 'skipped_large');
        continue;
      }
      const path = sanitizeRelativeArtifactPath(output);
      const source = path && (await research.objects.find(sha256));
      // Without a usable path or a source the output is not marked, and the next call tries again.
      if (!source) continue;
      const target = { source, path: `${folder}/${runLabel}/${path}` };
      if (await placeCopy(research.core.directory, target)) count++;
      // Marked even if the target was occupied and nothing was copied.
      done.set(output, sha256);
    }
    ledger.runs[id] = { runLabel, exported: Object.fromEntries(done) };
  }
  return count;
}

function chooseFolder({ id, title }: Experiment, { experimentDirs }: Ledger): string {
  const short = id.slice(0, 8);
  const options = { maxLength: 38, fallback: `exp-${short}`, keepExtension: false };
  const name = sanitizeWorkingName(title || short, options);
  const taken = new Set(Object.values(experimentDirs).map((folder) => folder.toLowerCase()));
  let folder = name;
  // If `speed` is taken, also as `Speed`, the next tries are `speed-2` and `speed-3`.
  for (let number = 2; taken.has(folder.toLowerCase()); number++) folder = `${name}-${number}`;
  return folder;
}

async function holds(file: string, sha256: string): Promise<boolean> {
  return digestFile(file).then(
    (found) => found.sha256 === sha256,
    () => false, // a folder, or not ours to read
  );
}

/** Never over anything, nor through a link. */
async function placeCopy(
  directory: string,
  { source, path }: { source: string; path: string },
): Promise<boolean> {
  try {
    const file = await safePath(directory, path, { parents: true });
    // `COPYFILE_EXCL` makes the copy fail if the target exists, with no gap between check and
    // write. `COPYFILE_FICLONE` shares the blocks where the disk can, and otherwise copies them.
    await copyFile(source, file, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    // The copy may carry over the mode of its source; this lets its owner edit it.
    await chmod(file, 0o644).catch(() => {}); // some disks know no modes
    return true;
  } catch {
    return false; // the file stays where the research keeps it
  }
}
