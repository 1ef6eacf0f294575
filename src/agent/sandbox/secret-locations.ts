/*
 * Works out, from an environment and a platform, the paths to hide from an agent, without looking
 * at the disk. It first gathers the possible homes, then joins the fixed names below them, and
 * adds the catalog of machines and whatever the listed variables name. Everything passes through
 * one filter that keeps absolute paths and removes duplicates. The result keeps folders and files
 * apart; a flat list is there for callers to whom the difference does not matter.
 */
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { userCatalog } from '#config/compute-catalog';
import type { Environment } from '#config/user-paths';

/**
 * Where keys, sign-ins and the homes of other agents lie, which no command of an agent may read.
 * Folders stand apart: on Windows nothing else can be hidden before it exists.
 */
export interface SecretLocations {
  readonly directories: readonly string[];
  readonly files: readonly string[];
}

export interface SecretOptions {
  /** Also where older versions had the list of machines for experiments. */
  readonly includeLegacyCatalog?: boolean;
  readonly platform?: NodeJS.Platform;
}

export function secretLocations(
  environment: Environment = process.env,
  { includeLegacyCatalog = true, platform = process.platform }: SecretOptions = {},
): SecretLocations {
  const paths = platform === 'win32' ? win32 : posix;
  const followsWindows = platform === 'win32' || !!environment.SYLVENT_WINDOWS_SANDBOX_TEST;
  // Drops what is unset, empty or relative, and keeps the first of equal paths: ['/a', undefined,
  // 'b', '/a'] becomes ['/a']. Unlike `absolute` of `pathsOf`, it resolves nothing.
  const absolute = (found: readonly (string | undefined)[]) => [
    ...new Set(found.flatMap((path) => (path && paths.isAbsolute(path) ? [path] : []))),
  ];
  const below = (folders: readonly string[], names: readonly string[]) =>
    folders.flatMap((folder) => names.map((name) => paths.join(folder, name)));
  const named = (keys: readonly string[]) => keys.map((key) => environment[key]);

  const { HOME, USERPROFILE, APPDATA } = environment;
  // `homedir()` goes by this process and HOME by the environment passed in; where they differ,
  // both homes are covered.
  const homes = absolute([homedir(), HOME, ...(followsWindows ? [USERPROFILE] : [])]);
  // APPDATA may lie outside the profile, so the usual folder below each home counts as well as the
  // one it names.
  const roaming = followsWindows ? absolute([...below(homes, ['AppData/Roaming']), APPDATA]) : [];
  // If the catalog has a folder, that folder is listed below and its file is not listed again.
  const catalog = userCatalog(environment, { platform });
  return {
    directories: absolute([
      ...below(homes, platform === 'darwin' ? [...homeFolders, 'Library/Keychains'] : homeFolders),
      ...below(roaming, ['gcloud', 'GitHub CLI']),
      catalog.directory,
      ...named(folderVariables),
    ]),
    files: absolute([
      ...below(homes, homeFiles),
      ...(catalog.directory ? [] : [catalog.file]),
      ...(includeLegacyCatalog ? [catalog.legacy] : []),
      ...named(fileVariables),
    ]),
  };
}

/**
 * A path that is named both as a folder and as a file comes out once, in its place among the
 * folders.
 */
export function secretPaths(environment?: Environment, options?: SecretOptions): string[] {
  const { directories, files } = secretLocations(environment, options);
  return [...new Set([...directories, ...files])];
}

/**
 * The slashes suit every platform: `win32.join` turns `.config/gh` into `.config\gh`.
 */
const homeFolders = [
  '.ssh',
  '.sylvent',
  '.codex',
  '.claude',
  '.kimi',
  '.kimi-code',
  '.gemini',
  '.config/GeminiCli',
  '.antigravity',
  '.config/antigravity',
  '.dsh',
  '.config/gcloud',
  '.config/gh',
  '.aws',
  '.azure',
  '.kube',
  '.docker',
  '.gnupg',
];
const homeFiles = ['.netrc', '.git-credentials', '.claude.json', '.pypirc'];
const folderVariables = [
  'SYLVENT_CODEX_HOME',
  'SYLVENT_BROWSER_DATA',
  'DSH_HOME',
  'KIMI_CODE_HOME',
  'SYLVENT_USER_CODEX_HOME',
  'SYLVENT_USER_CLAUDE_HOME',
  'SYLVENT_USER_KIMI_HOME',
  'SYLVENT_USER_GEMINI_HOME',
  'SYLVENT_USER_AGY_HOME',
  'SYLVENT_USER_DSH_HOME',
];
const fileVariables = [
  'SYLVENT_CREDENTIALS',
  'SYLVENT_SSH_CONFIG',
  'SYLVENT_SETTINGS',
  'SYLVENT_SIGNING_KEY',
  'SYLVENT_VONTREL',
];
