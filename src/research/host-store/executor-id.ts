/*
 * Reads the executor id of a project directory from a small state file, and creates the file with
 * a random UUID when there is none, so that later calls find the same id.
 */
import { randomUUID } from 'node:crypto';
import { failure } from '#base/failure';
import { isObject } from '#base/is-object';
import { isText } from '#core/record-values';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import { readWorkFile, safePath } from '#yarex4/safe-path';
import { parseJson } from '#yarex4/strict-json';

const name = '.sylvent/state/host.json';

/** Names this copy of the project as an executor of experiments; chosen when it is first asked for. */
export async function readExecutorId(directory: string): Promise<string> {
  const bytes = await readWorkFile(directory, name).catch(nothingIfMissing);
  // An empty file still counts as present, because a buffer of no bytes is truthy.
  if (!bytes) return createExecutorId(directory);
  const settings = parseJson(bytes);
  if (isObject(settings) && isText(settings.executorId)) return settings.executorId;
  // A file without a usable id is an error and stays untouched; no new id is put in its place.
  throw failure('E_FIELD', `本机执行端标识损坏：${name}`);
}

async function createExecutorId(directory: string): Promise<string> {
  const executorId = randomUUID();
  const file = await safePath(directory, name, { parents: true });
  // Only the owner may read or write the file.
  await writeAtomic(file, `${JSON.stringify({ executorId })}\n`, 0o600);
  return executorId;
}
