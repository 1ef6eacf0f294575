import { failure } from '#base/failure';
import type { ExecutionBody, Reference, YarexRecord } from '#yarex4/types';

/** References to what an execution wrote at these paths or in these folders, then to its logs. */
export function chooseFiles(
  { refs, body }: YarexRecord<'execution', ExecutionBody>,
  paths: readonly string[],
): Reference[] {
  const cited = new Map(refs.map((reference) => [reference.key, reference]));
  const outputs = body.outputs.map(({ path, file }) => ({ ...cited.get(file), locator: { path } }));
  const logs = (body.logs ?? []).map((key) => cited.get(key));
  const files = [...outputs, ...logs] as Reference[]; // the record was checked: it has them all
  const missing = paths.find((path) => !files.some((file) => isAt(file, path)));
  if (missing !== undefined) throw failure('E_INPUT', `这次执行的产物里没有 ${missing}。`);
  return files
    .filter((file) => paths.some((path) => isAt(file, path)))
    .map((file, index) => ({ ...file, key: `output-${index + 1}`, rel: 'output' }));
}

function isAt({ rel, locator }: Reference, path: string): boolean {
  if (rel === 'log') return locator?.path === path;
  return `${locator?.path}/`.startsWith(`${path.replace(/\/+$/, '')}/`);
}
