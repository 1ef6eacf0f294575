import type { MaterialBody, Reference } from '#yarex4/types';

/** What one aspect of a material adds to its record. */
export interface MaterialPart {
  readonly refs: readonly Reference[];
  readonly body: Partial<MaterialBody>;
}
