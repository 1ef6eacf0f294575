/** The order in which a later reading will find them; ids are ASCII. */
export function inFileOrder<T>(documents: ReadonlyMap<string, T>): ReadonlyMap<string, T> {
  let last = '';
  for (const id of documents.keys()) {
    if (id < last) return new Map([...documents].sort(([a], [b]) => (a < b ? -1 : 1)));
    last = id;
  }
  return documents;
}
