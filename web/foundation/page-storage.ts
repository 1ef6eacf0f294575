/** What the browser keeps for the pages of this origin. One that keeps nothing holds up no page. */
export function readStored(key: string, page: Window = window): string | null {
  try {
    return page.localStorage.getItem(key);
  } catch {
    return null; // the user allows no storage
  }
}

export function writeStored(key: string, value: string | null, page: Window = window): void {
  try {
    if (value === null) page.localStorage.removeItem(key);
    else page.localStorage.setItem(key, value);
  } catch {
    // not allowed, or full: the choice holds until the page is closed
  }
}
