/*
 * Follows a card's status back to the assessments it rests on and compares the claim they judged
 * with the claim the card makes now. The assessed version comes from the cited history, so a later
 * edit of the claim invalidates the status.
 */
import { neededConclusion } from '#yarex4/card-statuses';
import { failure } from '#yarex4/format';
import { linkedKeys } from '#yarex4/linked-keys';
import { sameClaim } from '#yarex4/same-claim';
import type { CardBody, FixedRecordTarget, YarexRecord } from '#yarex4/types';
import { assertFields, type Bindings, recordAt, targetsOf, unfounded } from './fields.ts';

/** Asserts that the status of a card was found about the very claim that it makes. */
export async function assertCard(
  record: YarexRecord<'card', CardBody>,
  bindings: Bindings,
): Promise<void> {
  const { reportedExperiment, status, statusBasis = [] } = record.body;
  if (reportedExperiment && !record.refs.some(({ rel }) => rel === 'source')) {
    throw unfounded('来源中的实验须固定引用报告材料。');
  }
  const conclusion = status && neededConclusion[status];
  // A card without such a status is done here; even its fields are not asserted.
  if (!conclusion) return;
  const drifts = linkedKeys(record).some((key) => {
    const target = bindings.references.get(key)?.target;
    return target?.kind === 'record' && !target.revision;
  });
  if (drifts) throw failure('E_STATUS_BASIS', '已采纳状态的主张正文不能使用可漂移的引用。');
  assertFields(record, bindings);
  for (const key of statusBasis) {
    const assessment = recordAt(bindings, { key, type: 'assessment' });
    if (!assessment) continue;
    const { body } = assessment.record;
    // The subject is a key in the assessment, so it is resolved there and not among the card's own
    // references.
    const subject = targetsOf(assessment.record)(body.subject) as FixedRecordTarget;
    const { record: judged } = await bindings.run.history.find(subject, {
      findings: bindings.findings,
      repository: assessment.repository,
    });
    // An empirical assessment that concludes `supports` fits a `supported` card but not a `proven`
    // one.
    const fits = body.conclusion === conclusion && (status !== 'proven' || body.method === 'proof');
    if (!fits || !sameClaim(judged, record)) {
      throw failure('E_STATUS_BASIS', '状态依据针对另一主张或结论，不能沿用。');
    }
  }
}
