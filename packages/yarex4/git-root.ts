import { realpath } from 'node:fs/promises';
import { failure } from '#base/failure';
import { Git } from './git.ts';

/** Opens git in a folder that is the root of a repository (`existing`) or can become one. */
export async function gitRoot(
  directory: string,
  options?: { environment?: NodeJS.ProcessEnv },
): Promise<{ directory: string; git: Git; existing: boolean }> {
  const root = await realpath(directory);
  const git = new Git(root, options);
  const [bare, found] = await Promise.all([
    git.find(['rev-parse', '--is-bare-repository']),
    git.find(['rev-parse', '--show-toplevel']),
  ]);
  if (bare === 'true') {
    throw failure('E_GIT', '请选择有工作区的项目，不能在裸仓库中建立研究目录。');
  }
  if (found && (await realpath(found)) !== root) {
    throw failure('E_PATH', `所选目录位于已有仓库内，请明确使用仓库根目录：${found}`);
  }
  return { directory: root, git, existing: Boolean(found) };
}
