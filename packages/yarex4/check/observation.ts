/*
 * Holds an observation against the execution it names: what it read must be among that execution's
 * outputs and logs, compared by content and not by path.
 */
import type { ObservationBody, YarexRecord } from '#yarex4/types';
import { type Bindings, recordAt, targetsOf, unfounded } from './fields.ts';
import { targetIdentity } from './target-identity.ts';

/** Asserts that what was read in an execution stands in files of that execution. */
export function assertObservation(
  record: YarexRecord<'observation', ObservationBody>,
  bindings: Bindings,
): void {
  const { basis, execution: key, outputs: read = [], preliminary } = record.body;
  if (basis !== 'observed' || !key) return;
  const execution = recordAt(bindings, { key, type: 'execution' })?.record;
  if (!execution) return;
  const { logs = [], outputs, state } = execution.body;
  if (state === 'running' && !preliminary) {
    throw unfounded('运行中执行的观测必须标为阶段性结果。');
  }
  // Keys are resolved through the references of the record that uses them, so the same file may
  // have different keys in the two records.
  const producedOf = targetsOf(execution);
  const produced = [...outputs.map(({ file }) => file), ...logs].map(producedOf);
  const identities = new Set(produced.map(targetIdentity));
  // An observation that lists no outputs passes here.
  if (!read.map(targetsOf(record)).every((file) => identities.has(targetIdentity(file)))) {
    throw unfounded('观测读取的原始文件不属于该执行的产物或日志。');
  }
}
