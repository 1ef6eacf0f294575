import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { SessionStore } from '#account/session-store';
import { codeOf, failure } from '#base/failure';
import type { Environment } from '#config/user-paths';
import type { InitialAccount } from '#host/services';
import { openResearch, resolveNewProjectDirectory } from '#research/projects';
import { assertStarter } from './starters.ts';

/** What a page asks for. Nothing of it was checked. */
export interface NewProjectRequest {
  readonly parent: unknown;
  /** Without one the project is called `fallbackName`, or what is still free of that kind. */
  readonly name?: unknown;
  readonly fallbackName?: unknown;
  /** The account in whose private cloud the project is to be kept as well. */
  readonly cloudAccount?: unknown;
  readonly starter?: unknown;
}

export interface NewProject {
  readonly directory: string;
  readonly initialAccount?: InitialAccount;
  /** Makes the folder with an empty research in it. */
  create(): Promise<void>;
}

interface Surroundings {
  readonly environment: Environment;
  readonly vontrel: SessionStore;
  /** The one folder that is made together with its first project. */
  readonly projectsDirectory: string;
}

/** Checks all of a request before anything is made. */
export async function planProject(
  { parent, starter, cloudAccount, ...request }: NewProjectRequest,
  { environment, vontrel, projectsDirectory }: Surroundings,
): Promise<NewProject> {
  const initialAccount = cloudAccount ? await findAccount(cloudAccount, vontrel) : undefined;
  const allowMissingParent = parent === projectsDirectory;
  const fallbackName = typeof request.fallbackName === 'string' ? request.fallbackName : undefined;
  const options = { allowMissingParent, fallbackName };
  const { name, directory } = await resolveNewProjectDirectory(parent, request.name, options);
  await assertStarter(starter, directory);
  const create = async () => {
    if (allowMissingParent) await mkdir(dirname(directory), { recursive: true });
    await createFolder(directory);
    await initializeProject(directory, { name, environment }).catch(async (error) => {
      await rm(directory, { recursive: true, force: true });
      throw error;
    });
  };
  return { directory, initialAccount, create };
}

/** Makes a folder that is there a project, unless it is one. */
export async function initializeProject(
  directory: string,
  options: { name?: string; environment: Environment },
): Promise<void> {
  const research = await openResearch(directory, options);
  await research.repository.close();
}

async function findAccount(wanted: unknown, vontrel: SessionStore): Promise<InitialAccount> {
  const { site, sessionGeneration } = Object(wanted);
  const saved = await vontrel.saved();
  if (saved && saved.site === site && saved.sessionGeneration === sessionGeneration) {
    return { site, sessionGeneration };
  }
  const message = '账号已变化，请核对私有云同步选项后重试。';
  throw failure('E_ACCOUNT_CHANGED', message, { status: 409 });
}

async function createFolder(directory: string): Promise<void> {
  try {
    await mkdir(directory);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    throw failure('E_INPUT', `目录已存在：${directory}`);
  }
}
