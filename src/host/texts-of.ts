/** The texts in the body of a request. Whatever else a page sends under their names is left out. */
export function textsOf(body: object): Readonly<Record<string, string | undefined>> {
  return Object.fromEntries(Object.entries(body).filter(([, value]) => typeof value === 'string'));
}
