/** What says nothing, and so is left out of a view. */
type Empty = null | undefined | false | '';

/** The members that say something: none is absent, false, or an empty text or list. */
export function filled<Members extends object>(
  members: Members,
): { readonly [Name in keyof Members]?: Exclude<Members[Name], Empty> } {
  const saying: Partial<Members> = {};
  for (const name in members) {
    const value = members[name];
    if (!isEmpty(value)) saying[name] = value;
  }
  return saying as object;
}

function isEmpty(value: unknown): boolean {
  if (typeof value === 'number') return !Number.isFinite(value);
  return Array.isArray(value) ? value.length === 0 : !value;
}
