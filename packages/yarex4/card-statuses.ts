import type { AssessmentBody, CardStatus } from './types.ts';

/** What an assessment has to conclude for a card to have a status; the others need none. */
export const neededConclusion: {
  readonly [Status in CardStatus]?: AssessmentBody['conclusion'];
} = {
  supported: 'supports',
  weakened: 'weakens',
  refuted: 'refutes',
  inconclusive: 'inconclusive',
  proven: 'supports',
};
