import { filled } from '#base/filled';

/** The named members that say something: documents do without the others. */
export function filledMembers(
  source: object,
  names: readonly string[] = Object.keys(source),
): Readonly<Record<string, unknown>> {
  const members = source as Readonly<Record<string, unknown>>;
  return filled(Object.fromEntries(names.map((name) => [name, members[name]])));
}
