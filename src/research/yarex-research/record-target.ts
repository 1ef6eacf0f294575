/*
 * Splits a name into id and revision, then returns either the bare record or a version that the
 * repository fixes.
 */
import { failure } from '#base/failure';
import type { ResearchRoom } from '#research/research-room';
import { splitHandle } from '#view/version-handle';
import { recordPath, uuid } from '#yarex4/format';
import type { RecordTarget } from '#yarex4/types';

/** What a stored reference points at: the record as it stands, or one version, fixed and pinned. */
export async function nativeTarget(
  { core, graph }: Pick<ResearchRoom, 'core' | 'graph'>,
  name: string,
  { current = false }: { current?: boolean } = {},
): Promise<RecordTarget> {
  const { id, revision } = splitHandle(name);
  if (!uuid.test(id)) {
    const message = `对象标识格式不对或不存在：${name}（需要完整对象 UUID 或固定版本句柄）。`;
    throw failure('E_INPUT', message);
  }
  // `current` wins over a revision in the name, and whether the record exists is not checked on
  // this path.
  if (current) return { kind: 'record', id };
  if (revision) return core.fixed(id, revision);
  // An unknown id and an entity without current versions end in the same error.
  const [newest] = graph.entity(id)?.current ?? [];
  if (!newest) throw failure('E_INPUT', '对象已移除或不存在，请给出要引用的固定版本。');
  await core.git.clean([recordPath(id)]);
  return core.fixed(id, splitHandle(newest).revision ?? undefined);
}
