/*
 * Turns the result of a check into a report for people. It runs the check, drops the local
 * dependencies, adds notices on release tags and uncommitted changes, and attaches a text on what
 * was covered. The check's own lists are copied before anything is added.
 */
import { checkRepository } from '#yarex4/check';
import type { CheckedRepository } from '#yarex4/check/checked-repository';
import type { Git } from '#yarex4/git';
import type { CheckReport, Context, Issue } from '#yarex4/types';
import { metadataPaths } from './metadata-paths.ts';

/** What a check looked at, for whoever relies on its verdict. */
export interface CheckScope {
  /**
   * These are sentences to be read and not codes; just `content` varies, with `deep`.
   */
  readonly history: string;
  readonly provenance: string;
  readonly content: string;
  readonly signature: string;
}

export type RepositoryReport = Omit<CheckReport, 'localDependencies'> & {
  readonly scope: CheckScope;
};

/** Judges the research for people, and says how far the judgement reaches. */
export async function reportOn(
  repository: CheckedRepository & { readonly git: Git },
  context: Context,
  { deep }: { deep: boolean },
): Promise<RepositoryReport> {
  const { git } = repository;
  const { localDependencies: _, ...report } = await checkRepository(repository, context, { deep });
  const issues: Issue[] = [...report.issues];
  const dimensions = { ...report.dimensions };
  // The command prints the matching tags, so any output means there is one. The signature then
  // becomes `unknown`, whatever the check said.
  if (await git.run(['tag', '--list', 'yarex/release/*'])) {
    dimensions.signature = 'unknown';
    const message = '存在发布标签，本内核尚未验证发布签名。';
    issues.push({ code: 'U_EXTENSION', severity: 'info', message });
  }
  const status = ['status', '--porcelain=v1', '--', ...metadataPaths];
  // A context without a revision was read from the working tree. Status also lists untracked
  // files, so a new record counts, while changes outside the metadata paths do not.
  if (!context.revision && (await git.run(status))) {
    const message = '正在读取未提交的工作区。';
    issues.push({ code: 'W_DIRTY_WORKTREE', severity: 'warning', message });
  }
  // The spread comes first, so the extended dimensions and issues replace those of the check.
  return {
    ...report,
    dimensions,
    issues,
    scope: {
      history: '当前上下文及固定引用闭包，未扫描全部历史提交',
      provenance: '当前上下文研究语义；不同版本历史依据仅校验格式和引用，标为 unknown',
      content: deep ? '本机候选原件及已取得的 Git/LFS 内容；不自动联网' : '未核验原件',
      signature: '尚未实现发布签名验证',
    },
  };
}
