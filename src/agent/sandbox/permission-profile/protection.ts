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

export interface Protection {
  /** What to keep from an agent, as far as its own work does not lie in there. */
  readonly denied: readonly string[];
  /** Its own folders that hold something denied: moved away, they would take it along in the open. */
  readonly fixed: readonly string[];
}

export function findProtection(
  [folders, records, files]: readonly [folders: Places, records: Places, files: Places],
  { open, writable, capability, platform }: Surroundings,
): Protection {
  const { id, mutatesDiskAcl } = capability;
  const { isWithin, dirname } = pathsOf(platform);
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

  const foldersAbove = (path: string): string[] => {
    const folder = dirname(path);
    const isOwn = !open.includes(folder) && open.some((own) => isWithin(own, folder));
    return isOwn ? [folder, ...foldersAbove(folder)] : [];
  };
  return {
    denied: denied.map(({ target }) => target), // a link itself cannot be covered
    // the sandboxes of Windows open nothing, such as the cache, within what may only be read
    fixed: platform === 'win32' ? [] : denied.flatMap(({ path }) => foldersAbove(path)),
  };
}
