import type { Target } from '#yarex4/types';

/** Two targets are the same when these texts are: a file is what it holds, not where it lies. */
export function targetIdentity(target: Target): string {
  return target.kind === 'file'
    ? `${target.digest} ${target.size}`
    : `${target.id} ${target.repository ?? ''} ${target.revision ?? ''}`;
}
