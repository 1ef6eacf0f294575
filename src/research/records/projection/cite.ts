import { projectLocator } from '#research/records/locators';
import type { Cite } from '#view/projected-record';
import { versionHandle } from '#view/version-handle';
import { hexOf } from '#yarex4/file-identity';
import type { RecordTarget, Reference } from '#yarex4/types';

/** Hangs a card under another on the canvas; it says nothing about what the card rests on. */
export const parentRel = 'sylvent.parent';

export function projectCite({ rel, target, locator }: Reference): Cite {
  const as = citingRoles.get(rel) ?? rel;
  const place = locator && { locator: projectLocator(locator) };
  if (target.kind === 'file') {
    return { object: hexOf(target.digest), as: rel === 'input' ? 'artifact' : as, ...place };
  }
  // A reading copy belongs to its original, whatever version it was made from.
  return { record: rel === 'derived-from' ? target.id : nameOf(target), as, ...place };
}

/** Readers tell apart what a citation is good for, not every role that is stored. */
const citingRoles = new Map([
  ['related', 'experiment'],
  ['assessment', 'basis'],
  ['proof', 'source'],
  ['input', 'source'],
]);

/** The handle of the cited version, or the id of a record that is cited as it stands. */
export function nameOf({ id, revision }: RecordTarget): string {
  return revision ? versionHandle(id, revision) : id;
}
