import { mkdir } from 'node:fs/promises';
import { join, posix, win32 } from 'node:path';
import type { Environment } from '#config/user-paths';
import { scriptRuntimeFlag } from '#core/launch';
import { resolveMirrors } from '#rules/mirrors';
import { codexHome } from './codex/program.ts';

type Variables = Readonly<Record<string, string>>;
interface Target {
  readonly platform?: NodeJS.Platform;
}

/** What a program gets that works for an agent: nothing of the host's that could hold a secret. */
export async function childEnvironment(
  environment: Environment = process.env,
  { platform = process.platform }: Target = {},
): Promise<Variables> {
  const home = codexHome(environment);
  await mkdir(home, { recursive: true, mode: 0o700 }); // Codex does not start without it
  const read = readerOf(environment, platform);
  const inherited = inheritedVariables.flatMap((name) => {
    const value = read(name);
    return value === undefined ? [] : [[name, value]];
  });
  return {
    ...subprocessDefaults,
    ...Object.fromEntries(inherited),
    CODEX_HOME: home,
    ...runtimeEnvironment(environment, { platform }),
    ...scriptRuntimeFlag(),
  };
}

/** Puts the tools that come with the application before those of the user. */
export function runtimeEnvironment(
  environment: Environment,
  { platform = process.platform }: Target = {},
): Variables {
  const { SYLVENT_RUNTIME: runtime } = environment;
  if (!runtime) return {};
  const isWindows = platform === 'win32';
  const { join, delimiter } = isWindows ? win32 : posix;
  const folders = isWindows ? ['pwsh', 'bin', 'python', 'python/Scripts'] : ['bin', 'python/bin'];
  const own = folders.map((folder) => join(runtime, folder));
  const path = readerOf(environment, platform)('PATH');
  return { SYLVENT_RUNTIME: runtime, PATH: [...own, ...(path ? [path] : [])].join(delimiter) };
}

/** Lets common tools keep what they download where the next run finds it. */
export function cacheEnvironment(cache: string): Variables {
  const folders = Object.entries(cacheFolders).map(([name, folder]) => [name, join(cache, folder)]);
  return { SYLVENT_CACHE: cache, ...Object.fromEntries(folders) };
}

export interface MirrorOptions {
  /** The settings `general.downloadSource` and `general.mirrors`. */
  readonly source?: unknown;
  readonly mirrors?: unknown;
  readonly environment?: Environment;
}

/** Where tools download from, as far as the user has not told them themselves. */
export function mirrorEnvironment({
  source,
  mirrors,
  environment = process.env,
}: MirrorOptions): Variables {
  const { pypi, npm, huggingface } = resolveMirrors(source, mirrors);
  const variables = {
    PIP_INDEX_URL: pypi,
    UV_DEFAULT_INDEX: pypi,
    npm_config_registry: npm,
    HF_ENDPOINT: huggingface,
  };
  const missing = Object.entries(variables).flatMap(([name, address]) =>
    address && environment[name] === undefined ? [[name, address]] : [],
  );
  return Object.fromEntries(missing);
}

/** Windows does not tell `Path` from `PATH`, but a copy of `process.env` does. */
function readerOf(environment: Environment, platform: NodeJS.Platform) {
  if (platform !== 'win32') return (name: string) => environment[name];
  const entries = Object.entries(environment).map(([name, value]) => [name.toUpperCase(), value]);
  const variables: Environment = Object.fromEntries(entries);
  return (name: string) => variables[name.toUpperCase()];
}

export const subprocessDefaults: Variables = {
  PYTHONUTF8: '1',
  PYTHONIOENCODING: 'utf-8',
  POWERSHELL_TELEMETRY_OPTOUT: '1',
  POWERSHELL_UPDATECHECK: 'Off',
};

const inheritedVariables = [
  ...['PATH', 'HOME', 'USERPROFILE', 'SystemRoot', 'SYSTEMROOT', 'COMSPEC', 'PATHEXT'],
  ...['TEMP', 'TMP', 'TMPDIR', 'LANG', 'LC_ALL', 'TERM'],
  ...Object.keys(subprocessDefaults),
  ...['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  ...['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy'],
  ...['SSL_CERT_FILE', 'SSL_CERT_DIR'],
  // where the Git that comes with the application finds its parts
  ...['GIT_EXEC_PATH', 'GIT_TEMPLATE_DIR', 'GIT_CONFIG_SYSTEM'],
  // without these, tools on Windows look in the wrong places
  ...['APPDATA', 'LOCALAPPDATA', 'ProgramData', 'ProgramFiles', 'ProgramFiles(x86)'],
  ...['ProgramW6432', 'CommonProgramFiles', 'SystemDrive', 'windir', 'HOMEDRIVE', 'HOMEPATH'],
  ...['USERNAME', 'USERDOMAIN', 'COMPUTERNAME', 'PSModulePath', 'NUMBER_OF_PROCESSORS'],
  ...['PROCESSOR_ARCHITECTURE', 'OS'],
];

const cacheFolders = {
  UV_CACHE_DIR: 'uv',
  UV_PYTHON_INSTALL_DIR: 'python',
  PIP_CACHE_DIR: 'pip',
  HF_HOME: 'huggingface',
  TORCH_HOME: 'torch',
  MPLCONFIGDIR: 'matplotlib',
  XDG_CACHE_HOME: 'xdg',
  XDG_CONFIG_HOME: 'xdg-config',
  XDG_DATA_HOME: 'xdg-data',
};
