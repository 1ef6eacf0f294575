import type { StandardType } from '#yarex4/types';

const typesByRole: { readonly [role: string]: readonly StandardType[] | undefined } = {
  source: ['material'],
  'derived-from': ['material'],
  basis: ['card', 'observation', 'assessment'],
  evidence: ['execution', 'observation'],
  proof: ['material', 'card'],
  subject: ['card'],
  assessment: ['assessment'],
  task: ['task'],
  criteria: ['task'],
};

/** Whether a reference of this role may point to a record of this type. */
export function roleAllows(role: string, type: string): boolean {
  const types: readonly string[] | undefined = typesByRole[role];
  return !types || types.includes(type);
}
