/*
 * Judges an execution record against the task it names and the files it lists, and throws at the
 * first thing that does not hold. Keys are looked up in two ways: `targetsOf` reads the record's
 * own references and throws on an unknown key, while `recordAt` gives undefined for a record that
 * could not be had.
 */
import { pathsValid } from '#yarex4/format';
import type { ExecutionBody, FileTarget, Target, YarexRecord } from '#yarex4/types';
import { type Bindings, recordAt, targetsOf, unfounded } from './fields.ts';
import { targetIdentity } from './target-identity.ts';

/** Asserts that an execution follows its task and accounts for every file that it was given. */
export async function assertExecution(
  record: YarexRecord<'execution', ExecutionBody>,
  bindings: Bindings,
): Promise<void> {
  const { capture, inputFiles = [], inputs, mode, outputs, state } = record.body;
  const { writing, context, repository } = bindings.run;
  // Only a direct run that is being written as running needs its task and verified input files at
  // hand. The same record passes without them in a check that does not write it.
  const starts = capture === 'direct' && state === 'running' && writing.has(record.id);
  const task = recordAt(bindings, { key: record.body.task, type: 'task' })?.record.body;
  if (starts && !task) throw unfounded('直接执行所用的任务版本尚不可取得。');
  if (mode === 'formal' && task?.purpose === 'test' && !task.criteria?.length) {
    throw unfounded('正式检验必须采用非空判据。');
  }
  pathsValid(inputFiles);
  pathsValid(outputs);
  if (capture === 'direct') assertAllGiven(record, bindings);
  const targetOf = targetsOf(record);
  const listed = new Set(inputs);
  for (const { file } of inputFiles) {
    if (!listed.has(file)) throw unfounded('实际投放文件没有包含在执行输入中。');
    if (!starts) continue;
    const { revision } = context;
    const located = await repository.content.locate(targetOf(file) as FileTarget, { revision });
    if (located.state !== 'verified') throw unfounded('实际执行的必要文件尚未取得并核验。');
  }
  const { startedAt = '', endedAt = '' } = record.body;
  // A time left out becomes '', which parses to NaN, and a comparison with NaN is false, so an
  // execution without an end passes.
  if (Date.parse(endedAt) < Date.parse(startedAt)) throw unfounded('执行结束早于开始。');
}

/** A direct execution works on copies: what is not among them, it did not have. */
function assertAllGiven(record: YarexRecord<'execution', ExecutionBody>, bindings: Bindings): void {
  const { inputFiles = [], inputs } = record.body;
  const targetOf = targetsOf(record);
  // Compared by target, not by key, because the files of a material are named by keys of the
  // material's own references.
  const given = new Set(inputFiles.map(({ file }) => targetIdentity(targetOf(file))));
  const missing = inputs
    .flatMap((key) => filesBehind(key, { target: targetOf(key), bindings }))
    .filter(({ target }) => !given.has(targetIdentity(target)))
    .map(({ label }) => label);
  if (missing.length === 0) return;
  throw unfounded(`直接执行的文件输入未完整展开到实际投放映射：${missing.join('、')}。`);
}

function filesBehind(
  key: string,
  { target, bindings }: { target: Target; bindings: Bindings },
): { label: string; target: Target }[] {
  if (target.kind === 'file') return [{ label: key, target }];
  const material = recordAt(bindings, { key, type: 'material' })?.record;
  // A material that could not be had adds no files, so nothing is reported missing on its account.
  if (!material) return [];
  const targetOf = targetsOf(material);
  const { content, directory, title = material.id } = material.body;
  const whole = content === undefined ? [] : [{ path: title, file: content }];
  const parts =
    directory?.entries.map(({ path, file }) => ({ path: `${title}/${path}`, file })) ?? [];
  return [...whole, ...parts].map(({ path, file }) => ({
    label: `${path}（${key}）`,
    target: targetOf(file),
  }));
}
