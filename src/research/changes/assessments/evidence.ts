/*
 * Gathers observations and other references into one list of evidence with running numbers,
 * observations first.
 */
import { buildReferences, type ReferenceInput } from '#research/records/references';
import { referToVersions } from '#research/records/version-reference';
import type { AssessmentBody, Reference } from '#yarex4/types';

export interface EvidenceInput {
  readonly method?: AssessmentBody['method'];
  readonly observationIds?: readonly string[];
  /** What a proof or an argument rests on besides. */
  readonly refs?: readonly ReferenceInput[];
}

/** The references that an assessment names as its evidence, in order. */
export async function citeEvidence(
  room: Parameters<typeof buildReferences>[0],
  { method, observationIds = [], refs = [] }: EvidenceInput,
): Promise<Reference[]> {
  const numbered = { key: 'evidence', rel: 'evidence' };
  const observed = await referToVersions(room, observationIds, numbered);
  // An empirical assessment rests on observations alone, so `refs` given with one are not cited.
  const reasons = method === 'empirical' ? [] : await buildReferences(room, refs);
  // Keys are assigned anew to continue the numbering: after two observations the first reason is
  // `evidence-3`. An argument keeps the relation of each reason.
  return [
    ...observed,
    ...reasons.map((reason, index) => ({
      ...reason,
      key: `evidence-${observed.length + index + 1}`,
      rel: method === 'proof' ? 'proof' : reason.rel,
    })),
  ];
}
