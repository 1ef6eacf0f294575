/*
 * Opens a project folder in a fixed order: research first, then the folder's lock, then the hidden
 * folders and the services one after another. The services are written into one shared space
 * object as they are made, so closeSpace can end a half-finished opening just as it ends a
 * complete one. An abort or an error on the way closes whatever the space holds by then and
 * rethrows the original error. On success the caller gets the space, its upkeep and the close
 * function that also gives back the lock.
 */
import { join } from 'node:path';
import { transcriptTools } from '#agent/transcript/transcript-tools';
import { messageOf } from '#base/failure';
import { settleAll } from '#base/settle-all';
import { untilAborted } from '#base/until-aborted';
import { holdLock } from '#core/process-lock';
import {
  createProjectHost,
  type HostOptions,
  noServices,
  type ProjectMakers,
  projectMakers,
  type ServiceName,
} from '#host/project-services';
import type { InitialAccount, PluginRuntime, ProjectSpace } from '#host/services';
import { documentReaders } from '#papers/document-readers';
import { ProjectActivity } from '#research/project-activity';
import { openResearch, rememberProject } from '#research/projects';
import { type ClosingOptions, closeSpace, openSpaces } from './close-space.ts';
import { identifyResearch } from './project-account.ts';
import { prepareFolder } from './project-folder.ts';
import { WorkingTreeUpkeep } from './working-tree-upkeep.ts';

export interface SpaceOptions extends HostOptions, ClosingOptions {
  readonly makers?: ProjectMakers;
  /** Leaves what nobody sees yet for after the opening. */
  readonly deferBackgroundWork?: boolean;
  /** Told the name of each step of opening. */
  readonly onStage?: (stage: string) => void;
}

interface Opening extends SpaceOptions {
  readonly initialAccount?: InitialAccount;
  /** Ends the opening, whatever it waits for. */
  readonly signal: AbortSignal;
}

export interface OpenSpace {
  readonly space: ProjectSpace;
  readonly upkeep: WorkingTreeUpkeep;
  close(): Promise<void>;
}

/** Opens the research of a folder and all that works on it, or leaves nothing open. */
export async function openSpace(directory: string, opening: Opening): Promise<OpenSpace> {
  const { environment, onStage, signal } = opening;
  onStage?.('open-research');
  const research = await openResearch(directory, {
    environment,
    readers: documentReaders,
    transcripts: transcriptTools,
  });
  onStage?.('acquire-lock');
  const lock = holdLock(join(directory, '.sylvent/host.lock'), '这个研究仓库');
  // No space exists yet for closeSpace to end, so the repository is closed by hand before the
  // error goes on.
  const unlock = await lock.catch(async (error) => {
    await research.repository.close();
    throw error;
  });
  const projectActivity = new ProjectActivity(research);
  const space: ProjectSpace = { ...noServices, directory, research, projectActivity };
  // Registered before any service starts: closeSpace stops the shared document readers once this
  // set is empty, so another project that closes meanwhile leaves them running for this one.
  openSpaces.add(space);
  const upkeep = new WorkingTreeUpkeep(space);
  const close = () => closeSpace(space, { ...opening, upkeep, unlock });
  try {
    await prepareFolder(directory);
    // An abort ends only the waiting; openServices itself may still be running and stops at its
    // next call of make.
    await untilAborted(openServices(space, { ...opening, upkeep }), signal);
  } catch (error) {
    await close().catch(() => {}); // why it could not be opened is what counts
    throw error;
  }
  return { space, upkeep, close };
}

/** Fills the space step by step: whoever has to close it finds in it what is open by then. */
async function openServices(
  space: { -readonly [Name in keyof ProjectSpace]: ProjectSpace[Name] },
  opening: Opening & { readonly upkeep: WorkingTreeUpkeep },
): Promise<void> {
  const { makers = projectMakers, services, browser, onStage, onChange, upkeep } = opening;
  const { directory, research } = space;
  const host = createProjectHost(space, opening);
  const make = <Name extends ServiceName>(name: Name): ProjectSpace[Name] => {
    opening.signal.throwIfAborted(); // the space is closed by now
    // Stored before its initialize or recover is called, so a service that fails there is still
    // found and ended by closeSpace.
    space[name] = makers[name](space, host);
    return space[name];
  };

  make('terminals');

  onStage?.('init-sync');
  await make('sync')?.initialize();
  const cloud = make('cloud');
  // Set before the cloud initializes, so a change during that wait already reaches it.
  research.onChange = () => cloud?.changed();
  await cloud?.initialize(opening.initialAccount);
  // Needs the cloud in place, for its site decides which account is asked for; without a site the
  // current one counts.
  await identifyResearch(space, services.vontrel);
  const conversationCloud = make('conversationCloud');
  // Assigned only now because the callback reads conversationCloud, which cannot be read before
  // its declaration has run.
  research.repository.onLocalWrite = () => {
    onChange();
    cloud?.changed();
    conversationCloud?.changed();
  };
  await conversationCloud?.initialize();
  make('publisher');

  const executions = make('executions');
  const workspaceFiles = make('workspaceFiles');
  const conversation = make('conversation');
  const manuscripts = make('manuscripts');
  const externalChat = make('externalChat');
  const conversationMeta = make('conversationMeta');

  onStage?.('recover-state');
  await settleAll([
    workspaceFiles?.initialize(),
    manuscripts?.recover(),
    externalChat?.initialize(),
    conversationMeta?.initialize(),
  ]);
  // Tracking starts before conversations and executions recover, and both wait until the four
  // services above have settled.
  conversation?.startTracking();
  await settleAll([conversation?.recover(), executions?.recover()]);

  const runtime = make('dshRuntime');
  if (conversation) {
    // These are functions so that each call asks the runtime anew, including after plugins have
    // synced; without a runtime they give no sections and no tools.
    conversation.additions = {
      promptSections: () => runtime?.getSystemPromptSections() ?? [],
      hasPluginTools: () => Boolean(runtime?.listAgentTools().length),
      hasBrowser: () => Boolean(browser),
    };
  }

  if (!opening.deferBackgroundWork) onStage?.('sync-plugins');
  // Both start here in either case; deferring only means that opening does not wait for them.
  const background = Promise.all([syncPlugins(runtime), upkeep.queue()]); // which never fails
  if (!opening.deferBackgroundWork) await background;

  const { name } = research.context.manifest;
  // Comes last, so a project whose services failed to open is not added to the list.
  const remembered = rememberProject(opening.environment, { directory, name });
  await remembered.catch(() => {}); // a damaged list of projects keeps nobody from their research
}

/**
 * Catches its own failure, since a deferred sync has nobody awaiting it and would end as an
 * unhandled rejection.
 */
async function syncPlugins(runtime: PluginRuntime | null): Promise<void> {
  try {
    await runtime?.syncProject();
  } catch (error) {
    console.warn('[dsh] 初始插件同步失败:', messageOf(error));
  }
}
