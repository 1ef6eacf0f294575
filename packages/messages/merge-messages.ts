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
    if (isGroup(value)) merged[name] = mergeMessages(value, groupOf(overrides[name]));
  }
  return merged as Source;
}

function groupOf(value: unknown): Messages {
  return isGroup(value) ? value : {};
}

function isGroup(value: unknown): value is Messages {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
