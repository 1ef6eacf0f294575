import { isObject } from '#base/is-object';
import type { CiteLocator } from '#view/projected-record';
import type { Json, JsonObject, Locator, Reference } from '#yarex4/types';

/** A locator in the form in which records store it. */
export function nativeLocator(locator: CiteLocator): Locator {
  if (!isObject(locator)) return locator; // the check of the record refuses it
  const { extensions = {}, ...given } = locator as CiteLocator;
  const members = Object.entries({ ...given, ...readLines(given.lines) } as JsonObject);
  const present = members.filter(([, value]) => (value ?? '') !== ''); // models fill in every member
  const { standard = [], named = [], own = [] } = Object.groupBy(present, placeOf);
  const extended = { ...extensions, ...Object.fromEntries(named) };
  if (own.length > 0) {
    extended[ownExtension] = { ...ownMembers(extensions), ...Object.fromEntries(own) };
  }
  const isExtended = Object.keys(extended).length > 0;
  return { ...Object.fromEntries(standard), ...(isExtended && { extensions: extended }) };
}

/** What a reference says of the place in the cited thing; nothing when nothing is known of it. */
export function placeAt(locator: CiteLocator | undefined): Pick<Reference, 'locator'> {
  const stored = nativeLocator(locator ?? {});
  return Object.keys(stored).length > 0 ? { locator: stored } : {};
}

/** A stored locator as readers see it. */
export function projectLocator({ lines, extensions = {}, ...standard }: Locator): CiteLocator {
  const { [ownExtension]: _, ...named } = extensions;
  return {
    ...named,
    ...standard,
    ...(lines && { lines: showLines(lines) }),
    ...ownMembers(extensions),
  };
}

/** Holds what the record format has no name for. */
const ownExtension = 'sylvent.locator';

function ownMembers(extensions: JsonObject): JsonObject {
  return extensions[ownExtension] as JsonObject;
}

function placeOf([name, value]: [string, Json?]): 'standard' | 'named' | 'own' {
  const type = standardTypes.get(name);
  if (type) return typeof value === type ? 'standard' : 'own';
  return /^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+$/.test(name) ? 'named' : 'own';
}

/** What the record format takes; a moment like `1:23:45` or a page `iv` is kept as it was given. */
const standardTypes = new Map([
  ['page', 'number'],
  ['section', 'string'],
  ['figure', 'string'],
  ['table', 'string'],
  ['path', 'string'],
  ['quote', 'string'],
  ['lines', 'object'],
  ['time', 'object'],
]);

/** Nothing for lines that are no range: they stay the text that they are. */
function readLines(lines: unknown): Pick<Locator, 'lines'> {
  const [, first, last = first] = /^(\d+)(?:\s*-\s*(\d+))?$/.exec(String(lines)) ?? [];
  const [start, end] = [Number(first), Number(last)];
  return start >= 1 && end >= start ? { lines: { start, end } } : {};
}

function showLines({ start, end }: { start: number; end: number }): string {
  return start === end ? `${start}` : `${start}-${end}`;
}
