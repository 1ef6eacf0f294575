import type { JsonMap } from '#config/json-files';
import { type Settings, settingKeys } from '#config/setting-keys';

export type Scope = 'user' | 'project';
export type Layer = Partial<Settings>;

/** The settings in a file that are valid in this scope; whatever else it holds does not count. */
export function readLayer(stored: JsonMap, scope: Scope): Layer {
  const entries = Object.entries(settingKeys).flatMap(([key, { check, project }]) => {
    const [group, name] = splitKey(key);
    const value = Object(stored[group])[name];
    return (scope === 'user' || project) && check(value) ? [[key, value]] : [];
  });
  return Object.fromEntries(entries);
}

/** As the file holds them: `{ agent: { model } }` for `agent.model`. */
export function toGroups(layer: Layer): JsonMap {
  const groups: Record<string, Record<string, unknown>> = {};
  for (const [key, value] of Object.entries(layer)) {
    const [group, name] = splitKey(key);
    groups[group] = { ...groups[group], [name]: value };
  }
  return groups;
}

function splitKey(key: string): [group: string, name: string] {
  return key.split('.') as [string, string];
}
