/*
 * Compares two versions of a record and throws when the newer one no longer stands for the same
 * thing. Assessments are held to their subject, executions to their start and, once ended, to
 * their whole content; other types pass. References are resolved to their targets first, so
 * renaming a key is no change of subject or start.
 */
import { failure } from '#base/failure';
import { json } from '#yarex4/format';
import {
  type AssessmentBody,
  type ExecutionBody,
  isType,
  type Target,
  type YarexRecord,
} from '#yarex4/types';

/** Refuses a new version of a record that would stand for something else than the one before. */
export function assertContinues(previous: YarexRecord, next: YarexRecord): void {
  if (isType(previous, 'assessment') && isType(next, 'assessment')) {
    if (subjectOf(previous) !== subjectOf(next)) {
      throw failure('E_PROVENANCE', '评估改为针对另一个对象时必须新建 ID。');
    }
  }
  if (isType(previous, 'execution') && isType(next, 'execution')) {
    assertExecutionContinues(previous, next);
  }
}

/**
 * The target's revision is left out, so an assessment may follow its subject to a newer version.
 */
function subjectOf(assessment: YarexRecord<'assessment', AssessmentBody>): string | undefined {
  const target = findTarget(assessment, assessment.body.subject);
  return target?.kind === 'record' ? target.id : undefined;
}

type Execution = YarexRecord<'execution', ExecutionBody>;

/** What ran, and how it ended, is evidence: it changes only as a correction that says why. */
function assertExecutionContinues(previous: Execution, next: Execution): void {
  const ended = previous.body.state !== 'running';
  // While an execution runs, only its start is fixed: outputs and state may change without a note.
  // After its end any difference in body or refs is a correction, even a new error text.
  const corrected =
    json(startOf(previous)) !== json(startOf(next)) ||
    (ended && json([previous.body, previous.refs]) !== json([next.body, next.refs]));
  const note = next.body.correctionNote;
  // A blank note does not count, nor does the earlier one carried over, since that explained an
  // earlier change.
  if (corrected && (!note?.trim() || note === previous.body.correctionNote)) {
    throw failure(
      'E_PROVENANCE',
      '更正任务、实际输入或执行终态须提供新的 correctionNote；重跑必须新建执行。',
    );
  }
  // Holds even with a new note, which is why it stands apart from the check above.
  if (ended && next.body.state === 'running') {
    throw failure('E_PROVENANCE', '不能把已结束执行改回运行中，重跑请新建执行。');
  }
}

/**
 * Keeps the order of the inputs, so swapping two of them counts as a change.
 */
function startOf(execution: Execution): unknown {
  const { task, mode, inputs, inputFiles } = execution.body;
  const targets = inputs.map((key) => {
    const target = findTarget(execution, key);
    if (target?.kind !== 'file') return target;
    const { kind, digest, size } = target; // the same file may have moved
    return { kind, digest, size };
  });
  return { task: findTarget(execution, task), mode, targets, inputFiles };
}

function findTarget({ refs }: YarexRecord<string, unknown>, key: string): Target | undefined {
  return refs.find((reference) => reference.key === key)?.target;
}
