/** The members that say something: documents do without the others. */
export function filledMembers(
  source: object,
  names: readonly string[] = Object.keys(source),
): Readonly<Record<string, unknown>> {
  const members = source as Readonly<Record<string, unknown>>;
  const filled = names.filter((name) => !isEmpty(members[name]));
  return Object.fromEntries(filled.map((name) => [name, members[name]]));
}

function isEmpty(value: unknown): boolean {
  if (typeof value === 'number') return !Number.isFinite(value);
  return Array.isArray(value) ? value.length === 0 : !value;
}
