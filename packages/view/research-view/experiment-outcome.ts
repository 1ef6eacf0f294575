import { byteOrder } from '#base/byte-order';
import type { ExperimentOutcome } from '#view/board';
import type { AssessmentBody } from '#yarex4/types';

type Conclusion = AssessmentBody['conclusion'];

export interface Plan {
  readonly createdAt: string;
  /** Whether a paper tells of it. */
  readonly fromSource: boolean;
  /** Oldest first. */
  readonly runs: readonly Run[];
}

export interface Run {
  readonly time: string;
  readonly status: string;
  /** Of each assessment of what was observed in it. */
  readonly conclusions: readonly Conclusion[];
}

/** What became of an experiment, by the one of its plans that matters most now. */
export function summarizePlans(plans: readonly Plan[]): ExperimentOutcome | null {
  const plan = choosePlan(plans);
  if (!plan) return null;
  const { runs, fromSource } = plan;
  const shown = runs.find(isActive) ?? runs.at(-1);
  const assessed = runs.findLast(({ conclusions }) => conclusions.length > 0);
  return {
    status: shown?.status ?? 'draft',
    ...(fromSource && { fromSource }),
    ...(assessed && summarizeConclusions(assessed)),
    ...(assessed && shown && shown !== assessed && hasFailed(shown) && { recentFailed: true }),
  };
}

function choosePlan(plans: readonly Plan[]): Plan | undefined {
  const lastTime = ({ runs }: Plan) => runs.at(-1)?.time ?? '';
  const byLastRun = plans.toSorted((a, b) => byteOrder(lastTime(b), lastTime(a)));
  return (
    plans.find(({ runs }) => runs.some(isActive)) ??
    byLastRun.find(({ runs }) => runs.length > 0) ??
    plans.find(({ fromSource }) => fromSource) ??
    plans.toSorted((a, b) => byteOrder(a.createdAt, b.createdAt)).at(-1)
  );
}

function summarizeConclusions({ conclusions }: Run) {
  const counts = verdicts.map(
    (verdict) =>
      [verdict, conclusions.filter((conclusion) => conclusion === verdict).length] as const,
  );
  const given = counts.filter(([, count]) => count > 0);
  return { verdict: given[0]?.[0], conclusions: Object.fromEntries(given) };
}

/** In the order of their weight: one refutation outweighs any support. */
const verdicts = ['refutes', 'weakens', 'supports', 'inconclusive'] as const;

function isActive({ status }: Run): boolean {
  return ['queued', 'running', 'cancelling'].includes(status);
}

function hasFailed(run: Run): boolean {
  return !isActive(run) && run.status !== 'completed';
}
