import { join, resolve } from 'node:path';
import type { Environment } from '#config/user-paths';
import type { Studio } from '#host/studio';
import { lastProject, missingRecentProject } from '#research/projects';

export interface FirstProject extends Pick<Studio, 'missingProject'> {
  readonly directory: string;
}

/** The project that a host opens first: the named one, else the last one, else a first one. */
export async function findFirstProject(
  environment: Environment,
  directory = environment.SYLVENT_DIR,
): Promise<FirstProject> {
  if (directory) return { directory: resolve(directory), missingProject: null };
  const missingProject = await missingRecentProject(environment).catch(() => null);
  const last = await lastProject(environment);
  return { directory: last ?? firstProjectFolder, missingProject };
}

const firstProjectFolder = join(import.meta.dirname, '../../../local/workspace');
