/** The keys under which two maps hold something else. */
export function findDifferences<Value>(
  before: ReadonlyMap<string, Value> | undefined,
  after: ReadonlyMap<string, Value>,
): string[] {
  const changed = after.keys().filter((key) => before?.get(key) !== after.get(key));
  const gone = before?.keys().filter((key) => !after.has(key)) ?? [];
  return [...changed, ...gone];
}
