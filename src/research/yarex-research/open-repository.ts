import { userInfo } from 'node:os';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { exists } from '#core/files';
import { YarexRepository } from '#yarex4/repository';

/** The research of a folder, or a new one there. */
export async function openRepository(
  directory: string,
  options: { name?: string; environment?: NodeJS.ProcessEnv },
): Promise<YarexRepository> {
  const isResearch = await exists(join(directory, 'yarex/manifest.json'));
  if (!isResearch) return YarexRepository.init(directory, options);
  const core = await YarexRepository.open(directory, options);
  if (!(await core.content.isLegacyRepository())) return core;
  throw failure('U_FORMAT', '这个项目使用 YAREX 4 格式，当前版本还不能升级它。内容未改动。');
}

/** The name of whoever works at this computer. */
export async function findUser({ git }: YarexRepository): Promise<string> {
  const name = await git.find(['config', 'user.name']).catch(() => null);
  return name?.trim() || findLogin();
}

function findLogin(): string {
  try {
    return userInfo().username;
  } catch {
    return 'User'; // a container may run under a number that has no name
  }
}
