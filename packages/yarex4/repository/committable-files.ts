import { lstat, readFile } from 'node:fs/promises';
import { failure } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { nothingIfMissing } from '#system/nothing-if-missing';
import type { Content } from '#yarex4/content';
import { compareFile, inlineGitFileLimitBytes } from '#yarex4/file-identity';
import { assetPath, workspaceRelativePath } from '#yarex4/format';
import type { Git } from '#yarex4/git';
import { safePath } from '#yarex4/safe-path';
import type { FileTarget, Issue } from '#yarex4/types';
import { readAttributes } from './git-attributes.ts';

interface Repository {
  readonly git: Git;
  readonly content: Pick<Content, 'locate'>;
}

export interface CommittableOptions {
  /** Whether files may be committed that the user has staged. */
  readonly allowStaged?: boolean;
  /** Whether a file that cannot go along stays behind, instead of holding up what cites it. */
  readonly allowMissing?: boolean;
  /** Takes in what is worth telling without being a failure. */
  readonly issues?: Issue[];
}

/** The paths of those cited files that are to be committed together with what cites them. */
export async function findCommittableFiles(
  repository: Repository,
  targets: readonly FileTarget[],
  { allowStaged = false, allowMissing = false, issues = [] }: CommittableOptions = {},
): Promise<string[]> {
  const { git } = repository;
  const limit = 8;
  const nothingIfAllowed = (error: unknown) => {
    if (allowMissing) return null;
    throw error;
  };
  const find = (target: FileTarget) =>
    findCandidate(repository, target, { issues }).catch(nothingIfAllowed);
  const candidates = (await runLimited(targets, find, { limit })).filter((found) => found !== null);
  const names = [...new Set(candidates.map(({ name }) => name))];
  if (names.length === 0) return [];
  const excluded = await listIgnored(git, names);
  if (!allowStaged) {
    const staged = await listStaged(git, new Set(names));
    if (staged.length > 0 && !allowMissing) {
      throw failure('W_DIRTY_WORKTREE', '待引用附件已有用户暂存内容，未替换或提交它。');
    }
    for (const name of staged) excluded.add(name);
  }
  const attributes = await readAttributes(git, { names, attributes: ['filter'] });
  const filters = new Map(attributes.map(({ name, value }) => [name, value]));
  const choose = async (candidate: Candidate) => {
    if (excluded.has(candidate.name)) return [];
    const filter = filters.get(candidate.name);
    return (await isCommittable(candidate, filter).catch(nothingIfAllowed)) ? candidate.name : [];
  };
  return [...new Set((await runLimited(candidates, choose, { limit })).flat())];
}

/** A cited file that lies where it should. */
interface Candidate {
  readonly target: FileTarget;
  readonly name: string;
  readonly file: string;
  /** Whether it is certain that it still holds what was cited. */
  readonly isVerified: boolean;
}

async function findCandidate(
  { git, content }: Repository,
  target: FileTarget,
  { issues }: { issues: Issue[] },
): Promise<Candidate | null> {
  const located = await content.locate(target);
  if (located.state === 'corrupt' || located.issues.some(({ code }) => code.startsWith('E_'))) {
    throw failure('E_CONTENT_MISMATCH', '本次引用的原件存在已知内容错误。', {
      issues: located.issues,
    });
  }
  if (located.state === 'absent') {
    const message = '本次记录中的原件尚未取得。';
    issues.push({ code: 'U_CONTENT_ABSENT', severity: 'info', message, digest: target.digest });
  }
  const name = target.path ? workspaceRelativePath(target.path) : assetPath(target.digest);
  const file = await safePath(git.directory, name);
  if (!(await lstat(file).catch(nothingIfMissing))) return null;
  return { target, name, file, isVerified: located.path === file };
}

async function listStaged(git: Git, names: ReadonlySet<string>): Promise<string[]> {
  const list = ['diff', '--cached', '--name-only', '--no-renames', '-z'];
  const staged = await Array.fromAsync(git.lines(list, { separator: '\0' }));
  return staged.filter((name) => names.has(name));
}

/** What the user keeps out of git can be cited all the same. */
async function listIgnored(git: Git, names: readonly string[]): Promise<Set<string>> {
  const input = names.map((name) => `./${name}`).join('\0'); // a colon in front would be magic
  const ignored = await git.find(['check-ignore', '-z', '--stdin'], { input });
  return new Set(ignored?.split('\0').map((path) => path.slice('./'.length)));
}

async function isCommittable(
  { target, file, isVerified }: Candidate,
  filter = 'unspecified',
): Promise<boolean> {
  if (!['unset', 'unspecified', 'lfs'].includes(filter)) {
    throw failure('E_FIELD', '附件路径配置了不支持的 Git filter，未执行该过滤程序。');
  }
  const state = isVerified ? 'same' : await compareFile(file, target);
  if (state === 'pointer') return true;
  if (state === 'same') {
    if (filter === 'lfs') return true;
    return target.size <= inlineGitFileLimitBytes && !(await readFile(file)).includes(0);
  }
  if (target.path) return false; // the user has edited it since
  throw failure('E_CONTENT_MISMATCH', '待提交附件与其原始摘要不符。');
}
