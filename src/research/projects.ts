/*
 * Opens the research of a folder, and gathers the functions for project lists and folders under
 * one import path. Opening first makes sure that no unfinished download lies in the folder, then
 * hands over to YarexResearch, and turns a failure caused by a missing git into a message that
 * says what to install.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, failure, messageOf } from '#base/failure';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { type OpenOptions, YarexResearch } from './yarex-research.ts';

export { projectManifest } from './projects/manifest.ts';
export {
  listFolders,
  type NewProject,
  newProjectDirectory,
  resolveNewProjectDirectory,
} from './projects/project-folders.ts';
export {
  forgetProject,
  lastProject,
  listProjects,
  missingRecentProject,
  registerRestoredProject,
  rememberProject,
} from './projects/recent-projects.ts';

/** Opens the research of a folder, or makes one there. */
export async function openResearch(
  directory: string,
  options?: OpenOptions,
): Promise<YarexResearch> {
  // Must come before opening, which would make a research in a folder that has none yet.
  await assertRestored(directory);
  try {
    return await YarexResearch.open(directory, options);
  } catch (error) {
    if (!isGitMissing(error)) throw error;
    const message = '项目需要 Git。请安装 Git 后重新打开 Sylvent。';
    throw failure('E_GIT', message, { cause: error });
  }
}

/** Half of a project looks like a whole one: changes made to it would be lost. */
async function assertRestored(directory: string): Promise<void> {
  // Object turns null into an empty object, so a folder without a state file passes.
  const { format, complete } = Object(await readRestoreState(directory));
  if (format === 'sylvent.yarex-restore/1' && complete === false) {
    throw failure('E_STATE', '项目尚未下载完成，请保留目录并重新从云端打开到新文件夹。');
  }
}

async function readRestoreState(directory: string): Promise<unknown> {
  try {
    const file = join(directory, '.sylvent/state/restore.json');
    // Only a missing file becomes null; broken JSON and other read errors refuse the opening.
    return JSON.parse((await readFile(file, 'utf8').catch(nothingIfMissing)) ?? 'null');
  } catch (cause) {
    throw failure('E_STATE', '本机下载状态无法读取，请保留目录并核对后再打开。', { cause });
  }
}

function isGitMissing(error: unknown): boolean {
  const { exitCode } = Object(error) as { exitCode?: number | null };
  // A git that ran and failed, say with code 128, is not reported as missing, even if its message
  // contains `not found`.
  const neverRan = exitCode === null || exitCode === 126 || exitCode === 127;
  return (
    codeOf(error) === 'E_GIT' &&
    neverRan &&
    /ENOENT|not found|not recognized/i.test(messageOf(error))
  );
}
