/*
 * Lists, creates, opens and forgets projects, restores them from the cloud and helps a page to
 * pick folders. The known projects are read from the user's environment, then joined with what
 * other windows report about them. Paths are resolved before they are compared, since different
 * spellings can mean the same folder. The cloud routes go through cloudOf, which answers for a
 * host without that service.
 */
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import type {
  DefaultLocation,
  FolderList,
  KnownProject,
  OpenedProject,
  ProjectList,
} from '#api/projects';
import { failure } from '#base/failure';
import { present } from '#host/present';
import { type Call, get, post, Reply } from '#host/router';
import type { Studio } from '#host/studio';
import { textsOf } from '#host/texts-of';
import { forgetProject, listFolders, listProjects } from '#research/projects';

export const projectRoutes = [
  get('/api/projects/preview', ({ studio, url }) =>
    present(studio.services.publicResearch, '公开研究').publicBoard(
      url.searchParams.get('id') ?? '',
    ),
  ),

  get('/api/projects', async ({ studio }): Promise<ProjectList> => {
    const projects = await listKnownProjects(studio);
    // The note is read and cleared with no await in between, so two requests at the same time
    // cannot both receive it.
    const { missingProject } = studio;
    studio.missingProject = null;
    return {
      current: studio.space.directory,
      projects,
      ...(missingProject && { skippedMissingProject: missingProject }),
    };
  }),

  get('/api/projects/default-location', ({ studio }) => findDefaultLocation(studio)),

  get('/api/projects/cloud', (call) => cloudOf(call).list()),
  post('/api/projects/cloud/delete', async (call) =>
    cloudOf(call).delete((await call.json()).repository),
  ),
  get('/api/projects/cloud/restore', (call) => ({ job: cloudOf(call).view() })),
  post('/api/projects/cloud/restore', async (call) => {
    // Status 202 says that the restoring has been accepted and goes on as a job, which the page
    // can view or cancel through the neighbouring routes.
    return new Reply(202, { job: await cloudOf(call).start(await call.json()) });
  }),
  post('/api/projects/cloud/restore/cancel', async (call) => ({
    job: await cloudOf(call).cancel((await call.json()).id),
  })),

  post('/api/projects', async (call): Promise<OpenedProject> => {
    const { parent, ...request } = await call.json();
    return call.studio.projects.createProject({ parent, ...request });
  }),

  post('/api/projects/open', async (call): Promise<OpenedProject> => {
    const { directory, create } = await call.json();
    return call.studio.projects.openProject(directory, { create: create === true });
  }),

  get('/api/folders', ({ studio, url }): Promise<FolderList> => {
    // An absent or empty path starts in the folder above the open project, where its neighbours
    // are.
    return listFolders(url.searchParams.get('path') || dirname(studio.space.directory));
  }),

  post('/api/projects/forget', async (call) => {
    const { studio } = call;
    const { directory: named } = textsOf(await call.json());
    // This has to come before resolve, which would turn an empty text into the working directory
    // of the host.
    if (!named) throw failure('E_INPUT', '请选择项目目录。');
    // Resolving drops trailing slashes and "..", so "/a/b/" and "/a/c/../b" both become "/a/b" for
    // the comparisons below.
    const directory = resolve(named);
    if (directory === studio.space.directory) {
      throw failure('E_INPUT', '不能移除当前打开的项目。');
    }
    // A host without peers, or a project that no peer knows, gives an empty object, and then
    // nothing stands in the way.
    const { open, busy } = studio.options.peerProjects?.().get(directory) ?? {};
    if (open || busy) {
      throw failure('E_INPUT', '该项目正在打开或后台运行中，请先关闭后再移除。');
    }
    // The list in the reply is read after this, so it no longer holds the project.
    await forgetProject(studio.environment, directory);
    return { projects: await listKnownProjects(studio) };
  }),
];

function cloudOf({ studio }: Call) {
  return present(studio.services.cloudProjects, '云端项目');
}

/** With what the other windows do with them. */
async function listKnownProjects({ environment, options }: Studio): Promise<KnownProject[]> {
  const projects = await listProjects(environment);
  const peers = options.peerProjects?.();
  // Peer data is spread last and so overrides fields of the same name. A project that no peer
  // knows stays as it was listed.
  return projects.map((project) => ({ ...project, ...peers?.get(resolve(project.directory)) }));
}

/**
 * The path for new projects is returned even if it does not exist. The picker needs a real folder,
 * so it gets the first that exists: for "/home/u/projects" that is the folder itself, then
 * "/home/u", then the home directory of the system user.
 */
async function findDefaultLocation({ projects, space }: Studio): Promise<DefaultLocation> {
  const path = projects.projectsDirectory;
  for (const pickerPath of [path, dirname(path), homedir()]) {
    // A failed stat counts as not found, and a plain file is passed over too, so the search moves
    // on to the next candidate.
    const found = await stat(pickerPath).catch(() => null);
    if (found?.isDirectory()) return { path, pickerPath };
  }
  // If none of the three is a folder, the parent of the open project is offered.
  return { path, pickerPath: dirname(space.directory) };
}
