import { failure } from '#base/failure';
import { isRecordFormat, recordPath } from '#yarex4/format';
import type { Git } from '#yarex4/git';
import type { Context, FixedRecord, FixedRecordTarget, Revision, YarexRecord } from '#yarex4/types';
import type { Applied, ApplyOptions, RepositoryChanges } from './apply.ts';

/** The research that these work with. */
interface Research {
  readonly git: Git;
  context(revision?: Revision | null): Promise<Context>;
  fixedRecord(revision: Revision, id: string): Promise<FixedRecord>;
  apply(changes: RepositoryChanges, options?: ApplyOptions): Promise<Applied>;
}

export interface FoundRecord {
  readonly record: YarexRecord;
  readonly revision: Revision | null;
  /** Whether the record was edited since its last commit. */
  readonly working: boolean;
}

export async function readRecord(
  research: Research,
  { id, revision = null }: { id: string; revision?: Revision | null },
): Promise<FoundRecord> {
  const path = recordPath(id);
  const record = revision
    ? (await research.fixedRecord(revision, id)).record
    : (await research.context()).records.get(id);
  if (!record) {
    throw failure('E_REF_KEY', '当前读取上下文中没有该对象；可通过历史读取已移除版本。');
  }
  if (revision) return { record, revision, working: false };
  const working = (await research.git.changes([path])).length > 0;
  return { record, revision: await research.git.revision(), working };
}

/** A target that names the record as one commit holds it, by default the newest. */
export async function fixRecord(
  research: Research,
  { id, revision }: { id: string; revision?: Revision },
): Promise<FixedRecordTarget> {
  const { git } = research;
  if (!revision) await git.clean([recordPath(id)]);
  const commit = revision ?? (await git.revision());
  const found = commit ? await research.fixedRecord(commit, id) : null;
  if (!commit || !found?.record) {
    throw failure('E_REF_KEY', '该提交没有所需对象，不能固定为当前 HEAD。');
  }
  await git.pin(commit);
  return { kind: 'record', id, repository: found.manifestId, revision: commit };
}

/** The commits that touched the record, newest first. */
export async function listRevisions(git: Git, id: string): Promise<Revision[]> {
  const format = await git.objectFormat();
  const hashes = git.lines(['log', '--all', '--format=%H', '--', recordPath(id)]);
  return Array.fromAsync(hashes, (hash) => `git:${format}:${hash}`);
}

/** Brings back a removed record as it was at a revision. */
export async function restoreRecord(
  research: Research,
  { id, revision, ...options }: ApplyOptions & { id: string; revision: Revision },
): Promise<Applied> {
  const { record } = await readRecord(research, { id, revision });
  const { records } = await research.context(await research.git.revision());
  if (records.has(id)) throw failure('E_CONCURRENT', '对象仍存在，不能以恢复覆盖当前内容。');
  const { format, ...rest } = record; // without its format it takes that of the repository
  return research.apply(
    { records: [isRecordFormat(format) ? rest : record] },
    { message: '恢复研究对象', ...options, restoring: new Set([id]) },
  );
}
