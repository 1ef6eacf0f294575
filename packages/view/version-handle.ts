import { revisionPattern, uuid } from '#yarex4/format';
import type { Revision } from '#yarex4/types';

/** Names one committed version of a record in a single word: `<id>~sha1-<commit>`. */
export function versionHandle(id: string, revision: Revision): string {
  return `${id}~${revision.slice('git:'.length).replace(':', '-')}`;
}

/** The parts of a handle; anything else is taken for an id without a revision. */
export function splitHandle(value: string): { id: string; revision: Revision | null } {
  const [id = '', commit = ''] = String(value).split('~');
  const revision = `git:${commit.replace('-', ':')}`;
  const isHandle =
    uuid.test(id) && revisionPattern.test(revision) && value === versionHandle(id, revision);
  return isHandle ? { id, revision } : { id: value, revision: null };
}

/** The id of the record that a handle names a version of. */
export function rootOf(id: string): string {
  return splitHandle(id).id;
}
