/*
 * Sends a record to the assertions for its type, which throw at the first statement that its
 * references do not bear out. For types other than cards the references in the fields are asserted
 * first, so the later steps can build on them. Records of a type that is not listed get no further
 * check than that.
 */
import { failure, pathsValid } from '#yarex4/format';
import { isType, type RelationBody, type TaskBody, type YarexRecord } from '#yarex4/types';
import { assertAssessment } from './assessment.ts';
import { assertCard } from './card.ts';
import { assertExecution } from './execution.ts';
import { assertFields, type Bindings, recordAt } from './fields.ts';
import { assertObservation } from './observation.ts';

/** Asserts that what a record states is borne out by what it points to. */
export async function assertBindings(record: YarexRecord, bindings: Bindings): Promise<void> {
  // Cards leave early because `assertCard` calls `assertFields` itself, and does so only for a
  // status that needs a conclusion.
  if (isType(record, 'card')) return assertCard(record, bindings);
  assertFields(record, bindings);
  if (isType(record, 'material')) pathsValid(record.body.directory?.entries ?? []);
  else if (isType(record, 'relation')) assertRelation(record, bindings);
  else if (isType(record, 'task')) assertTask(record);
  else if (isType(record, 'execution')) await assertExecution(record, bindings);
  else if (isType(record, 'observation')) assertObservation(record, bindings);
  else if (isType(record, 'assessment')) await assertAssessment(record, bindings);
}

function assertRelation({ body }: YarexRecord<'relation', RelationBody>, bindings: Bindings): void {
  if ([body.from, body.to].some((key) => recordAt(bindings, { key, type: 'relation' }))) {
    throw failure('E_REF_TYPE', '关系不能以关系对象为端点。');
  }
}

function assertTask({ body: { criteria = [] } }: YarexRecord<'task', TaskBody>): void {
  // Two criteria that share an id give a set of size 1 against a length of 2.
  if (new Set(criteria.map(({ id }) => id)).size < criteria.length) {
    throw failure('E_REF_KEY', '任务判据 ID 重复。');
  }
}
