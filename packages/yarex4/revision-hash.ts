import type { Revision } from '#yarex4/types';

/** The bare commit hash that git knows a revision by. */
export function hashOf(revision: Revision): string {
  return revision.slice(revision.lastIndexOf(':') + 1);
}
