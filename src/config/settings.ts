import { failure } from '#base/failure';
import { createKeyedQueue } from '#base/keyed-queue';
import { containedPath } from '#core/workfiles/contained-path';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { followLinks } from './json-files.ts';
import {
  defaultSettings,
  isSettingKey,
  type SettingKey,
  type Settings,
  settingKeys,
} from './setting-keys.ts';
import { type Layer, readLayer, type Scope, toGroups } from './settings/layer.ts';
import { readMigrated, settingsFiles } from './settings/migration.ts';
import {
  type Environment,
  projectSettings,
  projectSettingsPath,
  userSettingsPath,
} from './user-paths.ts';

export interface SettingsLayers {
  readonly files: { readonly user: string; readonly project: string | null };
  readonly user: Layer;
  readonly project: Layer;
  /** What counts: the project's value, else the user's, else the default. */
  readonly effective: Settings;
  readonly defaults: Settings;
}

type Directory = string | null | undefined;

/** The settings of the user and of the project in a folder, if one is given. */
export async function loadSettings(
  environment: Environment = process.env,
  directory?: Directory,
): Promise<SettingsLayers> {
  const files = {
    user: userSettingsPath(environment),
    project: directory ? projectSettingsPath(directory) : null,
  };
  const stored = await readMigrated(environment, files);
  const user = readLayer(stored.user, 'user');
  const project = readLayer(stored.project, 'project');
  const defaults = defaultSettings();
  return { files, user, project, effective: { ...defaults, ...user, ...project }, defaults };
}

/** Changes no file: the desktop asks while it starts. */
export async function readInterfaceLanguage(
  environment?: Environment,
): Promise<Settings['general.language']> {
  const layer = readLayer(await settingsFiles.read(userSettingsPath(environment)), 'user');
  return layer['general.language'] ?? 'system';
}

/** Sets one value in one layer, or removes it with null. All of it may come from outside. */
export function saveSetting(
  environment: Environment,
  directory: Directory,
  { scope, key, value }: { scope: unknown; key: unknown; value: unknown },
): Promise<SettingsLayers> {
  return changeSetting(environment, directory, {
    scope: scope as Scope,
    key: key as SettingKey,
    change: () => value as never,
  });
}

export interface SettingChange<Key extends SettingKey> {
  readonly scope: Scope;
  readonly key: Key;
  /** Gets what the layer holds, or the default; null removes it. */
  readonly change: (value: Settings[Key]) => Settings[Key] | null;
}

/** Like `saveSetting`, for a new value that is made from the present one. */
export async function changeSetting<Key extends SettingKey>(
  environment: Environment,
  directory: Directory,
  { scope, key, change }: SettingChange<Key>,
): Promise<SettingsLayers> {
  const file = findFile(environment, directory, { scope, key });
  return inOrder(file, async () => {
    await loadSettings(environment, directory); // what older versions wrote would be left out below
    const fileScope = (await isUserFile(file, environment)) ? 'user' : scope;
    if (fileScope === 'project') await assertNoLink(directory as string);
    await settingsFiles.change(file, (stored) => {
      const { [key]: current = settingKeys[key].default, ...others } = readLayer(stored, fileScope);
      const value = change(current as Settings[Key]);
      if (value === null) return toGroups(others);
      if (!settingKeys[key].check(value)) throw refusal(`设置 ${key} 的值不合法。`);
      return toGroups({ ...others, [key]: value });
    });
    return loadSettings(environment, directory);
  });
}

/** Two changes of one setting take effect in the order in which they were asked for. */
const inOrder = createKeyedQueue();

function findFile(
  environment: Environment,
  directory: Directory,
  { scope, key }: { scope: Scope; key: SettingKey },
): string {
  if (!isSettingKey(key)) throw refusal(`没有这项设置：${key}`);
  if (scope === 'user') return userSettingsPath(environment);
  if (scope !== 'project' || !directory) throw refusal('设置的范围需要是 user 或 project。');
  if (!settingKeys[key].project) throw refusal('这项设置只能全局修改。');
  return projectSettingsPath(directory);
}

/** Whoever makes a project of the home folder has one file for both, and it keeps everything. */
async function isUserFile(file: string, environment: Environment): Promise<boolean> {
  return (await followLinks(file)) === (await followLinks(userSettingsPath(environment)));
}

/** A cloned project can hold a link to a file of the user's, which the change would overwrite. */
async function assertNoLink(directory: string): Promise<void> {
  await containedPath(directory, projectSettings).catch(nothingIfMissing);
}

function refusal(message: string) {
  return failure('E_INPUT', message);
}
