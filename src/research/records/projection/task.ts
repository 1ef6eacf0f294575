/*
 * Merges a task's body with its `sylvent.runtime` extension, whose fields win, and gives the
 * criteria as one text.
 */
import type { ProjectedTask } from '#view/projected-record';
import type { Criterion, TaskBody } from '#yarex4/types';
import { extensionOf } from './extension.ts';

export function projectTask({ criteria = [], ...body }: TaskBody): ProjectedTask {
  const { criteriaText, ...runtime } = extensionOf(body, 'sylvent.runtime');
  const written = typeof criteriaText === 'string' && criteriaText;
  // Non-empty `criteriaText` is used as written; otherwise each verdict that is filled in becomes
  // a line such as `supports: text`.
  return { ...body, ...runtime, criteria: written || criteria.flatMap(listVerdicts).join('\n') };
}

const verdicts = ['supports', 'weakens', 'refutes', 'inconclusive'] as const;

function listVerdicts(criterion: Criterion): string[] {
  return verdicts.flatMap((verdict) =>
    criterion[verdict] ? `${verdict}: ${criterion[verdict]}` : [],
  );
}
