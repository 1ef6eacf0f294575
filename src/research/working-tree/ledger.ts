import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isObject } from '#base/is-object';
import { parseObject } from '#base/parse-object';
import { isHash, isText } from '#core/record-values';
import { writeAtomic } from '#system/write-file';
import { json } from '#yarex4/format';

/** What the upkeep put into the working tree: anything else there is the user's. */
export interface Ledger {
  version: number;
  cleanedYarex41: boolean;
  /** The files checked out of format 4, by what asked for them. */
  materials: Record<string, MaterialCopy>;
  /** The folder of each experiment, by its id. */
  experimentDirs: Record<string, string>;
  runs: Record<string, RunCopies>;
  readme: { readonly sha256: string; readonly summaryRecord: string } | null;
}

export interface MaterialCopy {
  readonly relPath: string;
  readonly sha256: string;
}

export interface RunCopies {
  readonly runLabel: string;
  /** The SHA-256 of each output by its recorded path, or `skipped_large`. */
  readonly exported: Readonly<Record<string, string>>;
}

export const ledgerPath = '.sylvent/working-tree.json';

/** Takes a damaged ledger for an empty one: then everything counts as the user's and stays. */
export async function readLedger(file: string): Promise<Ledger> {
  const text = await readFile(file, 'utf8').catch(() => '{}');
  const { version, cleanedYarex41, materials, experimentDirs, runs, readme } = Object(
    parseObject(text),
  );
  return {
    version: typeof version === 'number' ? version : 1,
    cleanedYarex41: cleanedYarex41 === true,
    materials: pick(materials, isMaterialCopy),
    experimentDirs: pick(experimentDirs, isText),
    runs: pick(runs, isRunCopies),
    readme: isReadme(readme) ? readme : null,
  };
}

export async function writeLedger(directory: string, ledger: Ledger): Promise<void> {
  await writeAtomic(join(directory, ledgerPath), json(ledger));
}

function pick<Value>(
  entries: unknown,
  isValid: (value: unknown) => value is Value,
): Record<string, Value> {
  const valid = Object.entries(Object(entries)).filter((entry): entry is [string, Value] =>
    isValid(entry[1]),
  );
  return Object.fromEntries(valid);
}

function isMaterialCopy(value: unknown): value is MaterialCopy {
  return isObject(value) && isText(value.relPath) && isHash(value.sha256);
}

function isRunCopies(value: unknown): value is RunCopies {
  return isObject(value) && isText(value.runLabel) && isObject(value.exported);
}

function isReadme(value: unknown): value is NonNullable<Ledger['readme']> {
  return isObject(value) && isHash(value.sha256) && isText(value.summaryRecord);
}
