import type { AssessmentBody } from '#yarex4/types';

/** One version of an experiment's plan with its criteria for one card; versions by their handles. */
export interface Plan {
  readonly version: string;
  readonly criteria: readonly { readonly id: string; readonly subject: string }[];
  /** What it took for given. */
  readonly inputs: readonly string[];
}

/** An observation that a piece of evidence rests on in the end, and the run in which it was made. */
export interface Ground {
  /** The key of the evidence. */
  readonly evidence: string;
  readonly observation: string;
  readonly run?: { readonly plan: string; readonly isFormal: boolean };
}

type CriteriaUse = NonNullable<AssessmentBody['criteria']>[number];

/** The criteria of a plan, with the evidence from its runs that they are applied to. */
export function applyPlan(
  { version, criteria, inputs }: Plan,
  { grounds, subject }: { grounds: readonly Ground[]; subject: string },
): Omit<CriteriaUse, 'task'> {
  const ran = grounds.filter(({ run }) => run?.plan === version);
  const observations = [...new Set(ran.map(({ evidence }) => evidence))];
  const isPlanned = ({ evidence, observation, run }: Ground) =>
    !observations.includes(evidence) ||
    (run ? run.plan === version && run.isFormal : inputs.includes(observation));
  const isPreplanned =
    criteria.every((criterion) => criterion.subject === subject) && grounds.every(isPlanned);
  return {
    ids: criteria.map(({ id }) => id),
    observations,
    timing: isPreplanned ? 'preplanned' : 'posthoc',
  };
}
