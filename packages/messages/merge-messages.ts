import { isObject } from '#base/is-object';
export interface Messages {
  readonly [name: string]: string | Messages;
}

/**
 * Lays the texts of one catalogue over those of another. A group stays a group: a text cannot take
 * its place.
 */
export function mergeMessages<Source extends Messages>(
  source: Source,
  overrides: Messages,
): Source {
  const merged: Record<string, string | Messages> = { ...source, ...overrides };
  for (const [name, value] of Object.entries(source)) {
    if (!isObject(value)) continue;
    const group = overrides[name];
    merged[name] = mergeMessages(value, isObject(group) ? group : {});
  }
  return merged as Source;
}
