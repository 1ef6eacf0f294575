import { pathsOf } from '#agent/sandbox/platform-paths';
import type { SandboxCapability } from '#agent/sandbox/sandbox-backends';
import type { Place } from './places.ts';

type Places = readonly Place[];

export interface Surroundings {
  /** What the agent works with. */
  readonly open: readonly string[];
  /** Where its commands may write. */
  readonly writable: readonly string[];
  readonly capability: SandboxCapability;
  readonly platform: NodeJS.Platform;
}

/** What to keep from an agent, as far as its own work does not lie in there. */
export function findDeniedPaths(
  [folders, records, files]: readonly [folders: Places, records: Places, files: Places],
  { open, writable, capability, platform }: Surroundings,
): string[] {
  const { id, mutatesDiskAcl } = capability;
  const { isWithin } = pathsOf(platform);
  // The agent's own paths count as they are named: in a project that came from elsewhere, a link
  // could lead to the user's keys.
  const isApart = ({ path, target }: Place) =>
    !open.some((own) => isWithin(path, own) || isWithin(target, own));
  // What is missing is covered with an empty file on Linux. That stays on the disk when Codex is
  // killed, and then nobody can make the folder of that name any more.
  const isLeftBehind = ({ path, kind }: Place) =>
    id === 'linux' && kind === 'missing' && writable.some((folder) => isWithin(folder, path));

  const deniedFolders = [
    ...folders,
    ...records.filter(({ kind }) => !mutatesDiskAcl || kind === 'folder'),
  ].filter(isApart);
  const deniedFiles = files
    .filter(({ kind }) => !mutatesDiskAcl || kind !== 'missing') // it would become a folder
    .filter((file) => !deniedFolders.some(({ target }) => isWithin(target, file.target)))
    .filter(isApart);
  const denied = [...deniedFolders, ...deniedFiles].filter((place) => !isLeftBehind(place));
  return [...new Set(denied.map(({ target }) => target))]; // a link itself cannot be covered
}
