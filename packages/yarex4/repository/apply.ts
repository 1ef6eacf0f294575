import { codeOf, failure } from '#base/failure';
import { settleAll } from '#base/settle-all';
import { checkRepository } from '#yarex4/check';
import type { Git } from '#yarex4/git';
import type { CheckReport, Issue, Revision } from '#yarex4/types';
import { commitDraft, type ResearchRoom, researchMoved } from './commit.ts';
import { findCommittableFiles } from './committable-files.ts';
import { assertMetadataAttributes } from './git-attributes.ts';
import { isMetadata, metadataPaths, researchPaths } from './metadata-paths.ts';
import { type ChangeSet, draftChanges, type ResearchDraft } from './research-draft.ts';

export interface RepositoryChanges extends ChangeSet {
  /** Files and folders to remove, also outside the record. */
  readonly removePaths?: readonly string[];
  /** Files of the working tree to commit as they are. */
  readonly extraFiles?: readonly string[];
}

export interface ApplyOptions {
  /** The revision that the caller has read; without it nothing that exists may change. */
  readonly expectedRevision?: Revision | null;
  readonly message?: string;
  /** Ids of removed records that come back. */
  readonly restoring?: ReadonlySet<string>;
  readonly allowStaged?: boolean;
  /** An upgrade of the format rewrites what is otherwise fixed. */
  readonly migrating?: boolean;
}

export interface Applied {
  readonly revision: Revision | null;
  readonly ids?: readonly string[];
  readonly issues: readonly Issue[];
}

/** Makes one commit of a change set, or leaves everything as it was. */
export async function applyChanges(
  room: ResearchRoom,
  changes: RepositoryChanges,
  options: ApplyOptions = {},
): Promise<Applied> {
  const { message = '更新研究内容', allowStaged } = options;
  const { extraFiles = [], removePaths = [] } = changes;
  const { git } = room.repository;
  const before = await git.revision();
  await assertExpected(git, changes, { expected: options.expectedRevision, before });
  const [, { draft, report }] = await settleAll([
    git.clean(options.migrating ? researchPaths : metadataPaths, { counts: isMetadata }),
    draftChecked(room, changes, { ...options, before }),
  ]);
  await pinDependencies(git, report);
  const issues = report.issues.filter(({ code }) => code !== 'W_PIN_MISSING');
  const cited = await findCommittableFiles(room.repository, draft.files, { allowStaged, issues });
  const files = [...extraFiles, ...cited];
  if (draft.documents.size + draft.removed.length + removePaths.length + files.length === 0) {
    return { revision: before, issues };
  }
  const revision = await commitDraft(room, { draft, files, removePaths, before, message });
  if (files.length > 0) await git.pin(revision).catch(() => issues.push(unpinned(revision)));
  return { revision, ids: draft.recordIds, issues };
}

/**
 * Accepts a caller who has read an older revision if only conversations and the user's own files
 * moved on since, and conversations are not what it changes.
 */
async function assertExpected(
  git: Git,
  changes: RepositoryChanges,
  { expected, before }: { expected?: Revision | null; before: Revision | null },
): Promise<void> {
  if (!expected || expected === before) return;
  const inConversations = /^yarex\/conversations(?:\/|$)/;
  const onlyResearch =
    !changes.conversations?.length &&
    !changes.turns?.length &&
    !changes.removePaths?.some((path) => inConversations.test(path));
  if (!before || !onlyResearch || !(await isResearchSame(git, expected, before))) {
    throw researchMoved();
  }
}

async function isResearchSame(git: Git, old: Revision, now: Revision): Promise<boolean> {
  try {
    const [from, to] = [await git.commitHash(old), await git.commitHash(now)];
    if (!(await git.ancestor(from, to))) return false;
    const changed = await git.run(['diff', '--name-only', from, to, '--', ...researchPaths]);
    return changed === '';
  } catch (error) {
    if (codeOf(error) === 'U_HISTORY' || codeOf(error) === 'E_GIT_TARGET') return false;
    throw error;
  }
}

/** The research as it will be, once it is certain that it may be committed. */
async function draftChecked(
  { repository, contexts, historicalIds }: ResearchRoom,
  changes: RepositoryChanges,
  {
    before,
    restoring,
    migrating = false,
    expectedRevision,
  }: ApplyOptions & { before: Revision | null },
): Promise<{ draft: ResearchDraft; report: CheckReport }> {
  const context = await contexts.read(before);
  if (context.issues.length > 0) {
    throw failure('E_FIELD', '已有元数据存在错误，请先检查。', { issues: context.issues });
  }
  const isNew = ({ id }: { id: string }) => !context.records.has(id) && !restoring?.has(id);
  const used = changes.records?.some(isNew) ? await historicalIds.at(before) : new Set();
  const isUsed = (id: string) => used.has(id) && !restoring?.has(id);
  const draft = draftChanges(context, changes, { expectedRevision, isUsed, migrating });
  await contexts.readCited(draft.context);
  const [report] = await settleAll([
    checkRepository(repository, draft.context, { deep: false, writing: new Set(draft.recordIds) }),
    assertMetadataAttributes(repository.git, [...draft.documents.keys()]),
  ]);
  const issues = report.issues.filter(({ severity }) => severity === 'error');
  if (issues[0]) throw failure(issues[0].code, issues[0].message, { issues });
  return { draft, report };
}

/** Whatever the research cites at a fixed revision has to stay, whatever becomes of the branch. */
async function pinDependencies(
  git: Git,
  { issues, localDependencies }: CheckReport,
): Promise<void> {
  const missing = new Set(
    issues.flatMap(({ code, revision }) => (code === 'W_PIN_MISSING' && revision ? revision : [])),
  );
  for (const revision of localDependencies) {
    if (missing.has(revision)) await git.pin(revision);
  }
}

/** The commit has landed all the same; whoever cites it will pin it. */
function unpinned(revision: Revision): Issue {
  const message = '固定引用的提交缺少保留标签。';
  return { code: 'W_PIN_MISSING', severity: 'warning', message, revision };
}
