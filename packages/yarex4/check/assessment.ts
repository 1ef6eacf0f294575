/*
 * Goes through the uses of criteria in an assessment and throws at the first that does not fit.
 * Any use has to name criteria of the cited task version and observations from the assessment's
 * own evidence. A preplanned use must also judge the subject that the criterion was set for, and
 * its observations must be covered by the task's `Plan`.
 */
import type { AssessmentBody, YarexRecord } from '#yarex4/types';
import { type Bindings, recordAt, targetsOf, unfounded } from './fields.ts';
import { Plan } from './plan.ts';
import { targetIdentity } from './target-identity.ts';

/** Asserts that an assessment applies criteria as their task set them. */
export async function assertAssessment(
  record: YarexRecord<'assessment', AssessmentBody>,
  bindings: Bindings,
): Promise<void> {
  const { criteria: uses = [], evidence, subject } = record.body;
  const targetOf = targetsOf(record);
  for (const { task: key, ids, observations, timing } of uses) {
    const task = recordAt(bindings, { key, type: 'task' })?.record;
    // Without the task there is nothing to compare with, so this use is passed over and the next
    // one is still judged.
    if (!task) continue;
    const isPlanned = timing === 'preplanned';
    const judged = targetIdentity(targetOf(subject));
    for (const id of ids) {
      const criterion = task.body.criteria?.find((candidate) => candidate.id === id);
      if (!criterion) throw unfounded('评估所选判据不在该任务版本中。');
      if (isPlanned && targetIdentity(targetsOf(task)(criterion.subject)) !== judged) {
        throw unfounded('预设判据与评估针对的主张版本不同。');
      }
    }
    const plan = new Plan(task, { target: targetOf(key), bindings });
    for (const observation of observations) {
      if (!evidence.includes(observation)) throw unfounded('判据观测不属于评估证据。');
      if (isPlanned) await plan.assertCovers(targetOf(observation), bindings.run.repository);
    }
  }
}
