import { dirname, isAbsolute, join, parse } from 'node:path';
import { codexSetting } from '#agent/codex/setting';
import { settleAll } from '#base/settle-all';
import { type Environment, userSettingsPath } from '#config/user-paths';
import { findPlaces } from './permission-profile/places.ts';
import { findProtection } from './permission-profile/protection.ts';
import { pathsOf } from './platform-paths.ts';
import { resolveSandboxCapability, type SandboxCapability } from './sandbox-backends.ts';
import { secretLocations } from './secret-locations.ts';

export interface ProfileOptions {
  readonly workspace: string;
  /** The research that the work is for, when it is done elsewhere. */
  readonly projectDirectory?: string | null;
  /** Shared by all runs, and open like the workspace. */
  readonly cache?: string | null;
  readonly writableRoots?: readonly string[];
  readonly network?: boolean;
  readonly readOnly?: boolean;
  /** Everything may be written, except what may not even be read. */
  readonly full?: boolean;
  /** Folders that may not be read, besides those with secrets. */
  readonly hidden?: readonly string[];
  readonly environment?: Environment;
  readonly platform?: NodeJS.Platform;
  readonly sandboxBackend?: string;
  readonly capability?: SandboxCapability;
}

/**
 * Lets the commands of an agent write where it works and read all else, but for secrets and the
 * records of the research: those are read and changed with Sylvent's tools.
 */
export async function permissionArgs(options: ProfileOptions): Promise<string[]> {
  const { readOnly, full, network = false } = options;
  const profile = readOnly ? 'sylvent-read-only' : full ? 'sylvent-full' : 'sylvent-workspace';
  const rules = Object.entries(await findRules(options)).map(
    ([path, access]) => `${JSON.stringify(path)}=${JSON.stringify(access)}`,
  );
  return [
    ...codexSetting('default_permissions', profile),
    ...['--config', `permissions.${profile}.filesystem={${rules}}`],
    ...codexSetting(`permissions.${profile}.network.enabled`, network),
  ];
}

type Rules = Readonly<Record<string, 'read' | 'write' | 'deny'>>;

async function findRules({
  workspace,
  projectDirectory,
  cache,
  writableRoots = [],
  hidden = [],
  readOnly = false,
  full = false,
  environment = process.env,
  platform = process.platform,
  sandboxBackend,
  capability = resolveSandboxCapability(platform, sandboxBackend),
}: ProfileOptions): Promise<Rules> {
  const { mutatesDiskAcl } = capability;
  const paths = pathsOf(platform);
  const asked = paths.absolute(writableRoots);
  const roots = mutatesDiskAcl ? await keepFolders(asked) : asked;
  const open = paths.absolute([workspace, cache, ...(readOnly ? [] : roots)]);
  const isAllWritable = full && !readOnly && !mutatesDiskAcl;
  const usual = readOnly ? [] : [...open, '/tmp', environment.TMPDIR];
  const writable = paths.absolute(isAllWritable ? ['/'] : usual);

  const secrets = secretLocations(environment, { includeLegacyCatalog: false, platform });
  const records = paths
    .absolute([workspace, projectDirectory, ...roots])
    .flatMap((project) => recordFolders.map((name) => paths.join(project, name)));
  const places = await settleAll([
    findPlaces([...secrets.directories, ...paths.absolute(hidden)]),
    findPlaces(records),
    findPlaces([...secrets.files, ...ownSecrets(environment), ...userSockets(environment)]),
  ]);
  const { denied, fixed } = findProtection(places, { open, writable, capability, platform });
  return {
    ':root': isAllWritable ? 'write' : 'read',
    ...(!readOnly && {
      ...{ ':tmpdir': 'write', ':slash_tmp': 'write' },
      ...giveAll(open, 'write'),
      ...giveAll(fixed, 'read'),
    }),
    ...giveAll(denied, 'deny'),
  };
}

const recordFolders = [
  'yarex',
  'records',
  'objects',
  '.sylvent/state',
  '.sylvent/private',
  '.sylvent/archive-v4',
  '.sylvent/ephemeral-conversations',
];

/** They lie in a folder that is denied as a whole, unless the user's home folder is the project. */
function ownSecrets(environment: Environment): string[] {
  const folder = dirname(userSettingsPath(environment));
  const names = ['credentials.json', 'vontrel.json', 'signing-key.json', 'signing-keys', 'codex'];
  return names.map((name) => join(folder, name));
}

/** Who reaches these signs in with the user's keys, or starts programs outside of the sandbox. */
function userSockets({ SSH_AUTH_SOCK = '', XDG_RUNTIME_DIR = '' }: Environment): string[] {
  const names = ['bus', 'systemd', 'gnupg', 'keyring'];
  return [SSH_AUTH_SOCK, ...names.map((name) => join(XDG_RUNTIME_DIR, name))].filter(isAbsolute);
}

/** Neither a whole drive nor what does not exist has access lists that a sandbox could change. */
async function keepFolders(roots: readonly string[]): Promise<string[]> {
  const places = await findPlaces(roots);
  return places
    .filter(({ path, kind }) => kind === 'folder' && parse(path).root !== path)
    .map(({ path }) => path);
}

function giveAll(paths: readonly string[], access: Rules[string]): Rules {
  return Object.fromEntries(paths.map((path) => [path, access]));
}
