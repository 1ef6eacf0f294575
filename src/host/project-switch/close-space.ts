import { runSteps } from '#base/run-steps';
import { untilAborted } from '#base/until-aborted';
import type { DesktopBrowser, ProjectSpace } from '#host/services';
import { documentReaders } from '#papers/document-readers';
import type { WorkingTreeUpkeep } from './working-tree-upkeep.ts';

export interface ClosingOptions {
  readonly browser?: DesktopBrowser | null;
  /** Comes before the services end. */
  readonly onClosing: () => unknown;
  /** For how long a service may take to end. */
  readonly patienceMs?: number;
}

interface Opened {
  readonly upkeep: WorkingTreeUpkeep;
  /** Gives back the lock of the folder. */
  readonly unlock: () => Promise<void>;
}

/** Those of this process; they share the thread that reads documents. */
export const openSpaces = new Set<ProjectSpace>();

/**
 * Ends what has been opened of a project. Nothing that fails or hangs holds up the others, for a
 * folder that stays locked could not be opened again; the first failure is thrown at the end.
 */
export function closeSpace(
  space: ProjectSpace,
  { upkeep, browser, onClosing, unlock, patienceMs = 30_000 }: ClosingOptions & Opened,
): Promise<void> {
  const { research, conversation } = space;
  const steps = [
    () => upkeep.stop(),
    onClosing,
    () => {
      if (conversation) conversation.additions = null;
    },
    () => space.dshRuntime?.stop(),
    () => browser?.close(),
    () => space.terminals?.close(),
    () => space.manuscripts?.close(),
    () => space.externalChat?.close(),
    () => conversation?.stop(),
    () => space.executions?.stop(),
    () => space.conversationCloud?.stop(),
    () => space.cloud?.stop(),
    () => space.sync?.stop(),
    () => {
      openSpaces.delete(space);
      return openSpaces.size === 0 ? documentReaders.stop() : null;
    },
    () => research.mutate(async () => {}), // a change that was asked for before is still made
    () => research.repository.close(),
    unlock,
  ];
  const patiently = (step: () => unknown) => () =>
    untilAborted(Promise.try(step), AbortSignal.timeout(patienceMs));
  return runSteps(steps.map(patiently));
}
