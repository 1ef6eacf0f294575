/*
 * Keeps the list of known projects in one JSON file, the last opened first. Changes go through a
 * serial queue as read, change and atomic write, while reads go straight to the file. The stored
 * entries are only a memory: whether a project still exists, and what it is called, is looked up
 * in its folder each time.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { RecentProject } from '#api/projects';
import { failure, messageOf } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { createSerialQueue } from '#base/serial-queue';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import { json } from '#yarex4/format';
import { holdsResearch } from './manifest.ts';

type Environment = NodeJS.ProcessEnv;

/** Last opened first, with their present names; those that are no longer there are marked. */
export async function listProjects(environment: Environment): Promise<RecentProject[]> {
  return runLimited(await readProjects(environment), describeProject, { limit: 16 });
}

export async function lastProject(environment: Environment): Promise<string | null> {
  // One after another, so that the search stops at the first project still there and order
  // decides.
  for (const { directory } of await readProjects(environment)) {
    if (await holdsResearch(directory)) return directory;
  }
  return null;
}

/** The project that was open last, when it is gone. */
export async function missingRecentProject(
  environment: Environment,
): Promise<{ name: string; directory: string } | null> {
  // Looks at the top entry alone; a missing project further down is not reported.
  const [last] = await readProjects(environment);
  if (!last || (await holdsResearch(last.directory))) return null;
  return { name: last.name || basename(last.directory), directory: last.directory };
}

interface Project {
  readonly directory: string;
  readonly name?: string;
}

export function rememberProject(environment: Environment, project: Project): Promise<void> {
  // The new entry replaces the old one whole, so a stored name is lost unless the caller passes it
  // again.
  return changeProjects(environment, (projects) => [
    { ...project, openedAt: new Date().toISOString() },
    ...projects.filter(({ directory }) => directory !== project.directory),
  ]);
}

export function registerRestoredProject(environment: Environment, project: Project): Promise<void> {
  // Goes to the end, because a restored project has not been opened yet; one already listed keeps
  // its place and its fields.
  return changeProjects(environment, (projects) =>
    projects.some(({ directory }) => directory === project.directory)
      ? projects
      : [...projects, { ...project, restoredAt: new Date().toISOString() }],
  );
}

/** Takes a project off the list; its folder stays as it is. */
export function forgetProject(environment: Environment, directory: string): Promise<void> {
  return changeProjects(environment, (projects) =>
    projects.filter((project) => project.directory !== directory),
  );
}

/**
 * One queue for the whole module, so changes run in turn even when they come from different
 * callers.
 */
const enqueue = createSerialQueue();

function changeProjects(
  environment: Environment,
  change: (projects: readonly RecentProject[]) => readonly RecentProject[],
): Promise<void> {
  return enqueue(async () => {
    // The read belongs inside the queued step: a list read earlier would lack what the changes
    // before it wrote.
    const projects = change(await readProjects(environment, { toChange: true }));
    await writeAtomic(projectsFile(environment), json({ projects }));
  });
}

async function readProjects(
  environment: Environment,
  { toChange = false }: { toChange?: boolean } = {},
): Promise<RecentProject[]> {
  try {
    const text = await readFile(projectsFile(environment), 'utf8').catch(nothingIfMissing);
    // A missing file reads as an empty object and so as an empty list, which is the state before
    // the first project.
    const { projects = [] } = Object(JSON.parse(text ?? '{}'));
    if (Array.isArray(projects)) {
      // Entries without a directory are dropped, since the other functions here use it as the
      // identity of a project.
      return projects.filter((project) => typeof project?.directory === 'string');
    }
    if (toChange) throw new Error('projects 不是列表。'); // who knows what would be written over
    // Plain reading goes on with an empty list, as nothing is written back from it.
    return [];
  } catch (cause) {
    throw failure('E_STATE', `项目列表无法读取：${messageOf(cause)}`, { cause });
  }
}

function projectsFile(environment: Environment): string {
  // An empty variable counts as unset too.
  return environment.SYLVENT_PROJECTS || join(homedir(), '.sylvent/projects.json');
}

async function describeProject(project: RecentProject): Promise<RecentProject> {
  try {
    const text = await readFile(join(project.directory, 'yarex/manifest.json'), 'utf8');
    const { name } = JSON.parse(text);
    // The name in the manifest wins over the remembered one, which stays only when the manifest
    // has none.
    return name ? { ...project, name } : project;
  } catch {
    // Also reached when the manifest exists but cannot be read or parsed. The entry stays in the
    // list, with its remembered name if it has one.
    return { ...project, missing: true };
  }
}
