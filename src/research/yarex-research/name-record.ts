import { codeOf, failure, messageOf } from '#base/failure';
import type { RepositoryChanges } from '#yarex4/repository';
import type { Context, Issue } from '#yarex4/types';

/**
 * What went wrong with a change. After a merge or an edit by hand it may be another record that is
 * wrong: nobody would find it without its name.
 */
export function nameRecord(
  error: unknown,
  { changes, records }: { changes: RepositoryChanges } & Pick<Context, 'records'>,
): unknown {
  const { issues = [] } = Object(error) as { issues?: readonly Issue[] };
  const record = records.get(issues[0]?.record ?? '');
  const changed = [...(changes.records ?? []), ...(changes.replace ?? [])];
  if (!record || changed.some(({ id }) => id === record.id)) return error;
  const message = `「${record.body.title || record.id}」：${messageOf(error)}`;
  return failure(codeOf(error) ?? 'E_FIELD', message, { issues, cause: error });
}
