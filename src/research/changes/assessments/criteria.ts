/*
 * Finds the plans behind a piece of evidence and applies their criteria to it. Evidence is traced
 * down to the observations it rests on, their runs lead to plan versions, and those with criteria
 * for the card are kept. The first such plan also helps to decide which version of the card is
 * judged. References and criteria are then built side by side, so that each criteria entry names
 * the reference to its plan.
 */
import { failure } from '#base/failure';
import { referToVersion, versionAt } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import { rootOf } from '#view/version-handle';
import { sameClaim } from '#yarex4/same-claim';
import { type AssessmentBody, isType, type Reference, type YarexRecord } from '#yarex4/types';
import { applyPlan, type Ground, type Plan } from './apply-plan.ts';
import { findLeaves } from './leaves.ts';

type Room = Pick<ResearchRoom, 'native' | 'nativeTarget'>;

interface Question {
  readonly cardId: string;
  /** Without an experiment there are no criteria. */
  readonly experimentId?: string;
  readonly evidence: readonly Reference[];
}

/** Holds evidence against what the plans of an experiment said about a card before they ran. */
export async function applyCriteria(
  room: Room,
  { cardId, experimentId, evidence }: Question,
): Promise<{ refs: Reference[]; criteria: NonNullable<AssessmentBody['criteria']> }> {
  // Without an experiment there are no grounds, hence no plans, and only the reference to the
  // subject is returned.
  const grounds = experimentId ? await traceGrounds(room, evidence) : [];
  const plans = await findPlans(room, { cardId, experimentId, grounds });
  const judged = await chooseVersion(room, cardId, plans[0]);
  const refs = [await referToVersion(room, { id: judged, key: 'subject', rel: 'subject' })];
  // Read back as a version handle, because `applyPlan` compares it with the handles in the
  // criteria. If a plan was made for another version, its criteria become posthoc.
  const subject = versionAt({ refs }, 'subject');
  const criteria = [];
  for (const plan of plans) {
    // The subject is already in `refs`, so the numbers start at 1: the first plan gets
    // `criteria-1`, the second `criteria-2`.
    const task = `criteria-${refs.length}`;
    refs.push(await referToVersion(room, { id: plan.version, key: task, rel: 'criteria' }));
    criteria.push({ task, ...applyPlan(plan, { grounds, subject }) });
  }
  return { refs, criteria };
}

async function traceGrounds(room: Room, evidence: readonly Reference[]): Promise<Ground[]> {
  const grounds: Ground[] = [];
  for (const { key } of evidence) {
    // Each piece of evidence is traced by itself to keep its key. An observation that two of them
    // share gives two grounds.
    const leaves = await findLeaves(room, [versionAt({ refs: evidence }, key)], { limit: 128 });
    if (!leaves) throw failure('E_INPUT', '观测依据链循环或过深，请先检查研究记录。');
    for (const [observation, record] of leaves) {
      grounds.push({ evidence: key, observation, run: await findRun(room, record) });
    }
  }
  return grounds;
}

/** The run in which something was observed; what a source declares has none. */
async function findRun(room: Room, record: YarexRecord): Promise<Ground['run']> {
  if (!isType(record, 'observation') || !record.body.execution) return undefined;
  const execution = await room.native(versionAt(record, record.body.execution));
  if (!isType(execution, 'execution')) return undefined;
  const { task, mode } = execution.body;
  // Both must hold: a preliminary observation from a formal run is not formal.
  return {
    plan: versionAt(execution, task),
    isFormal: mode === 'formal' && !record.body.preliminary,
  };
}

/** The versions of an experiment's plan that were run and have criteria for the card. */
async function findPlans(
  room: Room,
  { cardId, experimentId, grounds }: Omit<Question, 'evidence'> & { grounds: readonly Ground[] },
): Promise<Plan[]> {
  const plans: Plan[] = [];
  // Several observations may come from one plan version, which is taken once; grounds without a
  // run drop out.
  for (const version of new Set(grounds.flatMap(({ run }) => run?.plan ?? []))) {
    const task = await room.native(version);
    // Roots are compared, so the experiment may be given by a version handle, and its other
    // versions count too.
    if (!isType(task, 'task') || task.id !== rootOf(experimentId ?? '')) continue;
    const { criteria = [], inputs } = task.body;
    // A criterion made for an older version of the card is kept, as only the roots must agree.
    const own = criteria
      .map(({ id, subject }) => ({ id, subject: versionAt(task, subject) }))
      .filter(({ subject }) => rootOf(subject) === rootOf(cardId));
    // `inputs` holds keys of references; only those that point to records are resolved to
    // versions.
    const known = task.refs.filter(
      ({ key, target }) => inputs.includes(key) && target.kind === 'record',
    );
    if (own.length > 0) {
      plans.push({ version, criteria: own, inputs: known.map(({ key }) => versionAt(task, key)) });
    }
  }
  return plans;
}

/** The version that the plan was made for, as long as the card still claims the same. */
async function chooseVersion(room: Room, cardId: string, plan: Plan | undefined): Promise<string> {
  const planned = plan?.criteria[0]?.subject;
  // A caller who gives a version handle gets exactly that version, whatever the plan says.
  if (!planned || rootOf(cardId) !== cardId) return cardId;
  const [then, now] = [await room.native(planned), await room.native(cardId)];
  // If a plan names version 1 and version 2 changed only the importance, version 1 is judged. Once
  // the claim differs, the card is judged as it is now.
  return sameClaim(then, now) ? planned : cardId;
}
