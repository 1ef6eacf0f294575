import { codeOf, failure, messageOf } from '#base/failure';
import type { ResearchRoom } from '#research/research-room';
import type { Cite, CiteLocator } from '#view/projected-record';
import { versionHandle } from '#view/version-handle';
import { linkedKeys } from '#yarex4/linked-keys';
import { findLinks } from '#yarex4/markdown-links';
import type { RecordTarget, Reference } from '#yarex4/types';
import { freeKey } from './documents.ts';
import { placeAt } from './locators.ts';

type Room = Pick<ResearchRoom, 'nativeTarget' | 'context'>;

/** A body, and the member of it that holds the text; `content` unless given. */
interface WithText<Body> {
  readonly body: Body;
  readonly field?: string;
}

/** Makes references of the links in a text, which then names them by their keys. */
export async function normalizeLinks<Body extends object>(
  room: Room,
  { body, refs, field = 'content' }: WithText<Body> & { readonly refs: readonly Reference[] },
): Promise<{ body: Body; refs: Reference[] }> {
  const text = textOf(body, field);
  const cited = [...refs];
  let stored = '';
  let end = 0;
  for (const link of transportLinks(text)) {
    const target = findCited(cited, link) ?? (await resolve(room, link));
    const known = cited.findIndex((reference) => leadsTo(reference, target));
    const index = known < 0 ? cited.length : known;
    const mention = { key: freeKey('link', cited), rel: 'mention', target };
    const reference = place(cited[index] ?? mention, link);
    cited[index] = reference;
    stored += `${text.slice(end, link.start)}yarex:ref/${reference.key}`;
    end = link.end;
  }
  const linked = end > 0 ? { ...body, [field]: stored + text.slice(end) } : body;
  const keys = new Set(linkedKeys({ body: linked }));
  return { body: linked, refs: cited.filter((ref) => !isLink(ref) || keys.has(ref.key)) };
}

/** Whether a reference was made of a link in the text, and goes with it. */
export function isLink({ key, rel }: Reference): boolean {
  return rel === 'mention' && key.startsWith('link-');
}

/** The same for records whose text keeps its links: they are checked, and cited. */
export async function linkCites(
  room: Room,
  { body, cites, field = 'content' }: WithText<object> & { readonly cites: readonly Cite[] },
): Promise<Cite[]> {
  const linked = [...cites];
  for (const link of transportLinks(textOf(body, field))) {
    const { target: record } = link;
    await resolve(room, link);
    if (!linked.some((cite) => cite.record === record)) linked.push({ record, as: 'mention' });
  }
  return linked;
}

/** A link to a record as pages and agents write it: `[label](qel:<id or version handle>?page=3)`. */
export interface TransportLink {
  /** Where the destination stands in the text. */
  readonly start: number;
  readonly end: number;
  readonly target: string;
  readonly query?: string;
  readonly label: string;
}

const destinationPattern = /qel:([^\s)?>]+)(?:\?([^\s)]*))?/g;

/** Leaves out what only looks like a link, in code or HTML. */
export function transportLinks(text: string): TransportLink[] {
  // Its place makes each destination unlike all others, so that it is known again among the links.
  const mark = (destination: string, start: number) => destination.replace(':', `:${start}:`);
  const marked = text.replace(destinationPattern, (destination, _target, _query, start) =>
    mark(destination, start),
  );
  const labels = new Map<string, string>();
  for (const { destination, label } of findLinks(marked, 'qel:')) {
    labels.set(destination, labels.get(destination) || label);
  }
  const written = Array.from(text.matchAll(destinationPattern));
  return written.flatMap(({ 0: destination, 1: target = '', 2: query, index: start }) => {
    const label = labels.get(mark(destination, start));
    const end = start + destination.length;
    return label === undefined ? [] : { start, end, target, query, label };
  });
}

function textOf(body: object, field: string): string {
  const text = (body as { readonly [member: string]: unknown })[field];
  return typeof text === 'string' ? text : '';
}

/** The version that a reference leads to already: its history may not have come with a clone. */
function findCited(refs: readonly Reference[], link: TransportLink): RecordTarget | null {
  for (const { target } of refs) {
    const isVersion = target.kind === 'record' && target.revision;
    if (isVersion && versionHandle(target.id, target.revision) === link.target) return target;
  }
  return null;
}

async function resolve(room: Room, { target, label }: TransportLink): Promise<RecordTarget> {
  try {
    return await room.nativeTarget(target);
  } catch (error) {
    const titles = findSimilarTitles(room, label);
    if (titles.length === 0) throw error;
    const hint = titles.slice(0, 5).map((title) => `「${title}」`);
    const message = `${messageOf(error)} 相近的有：${hint.join('、')}`;
    throw failure(codeOf(error) ?? 'E_INPUT', message, { cause: error });
  }
}

function findSimilarTitles({ context }: Room, label: string): string[] {
  const wanted = label.trim().toLowerCase();
  if (!wanted) return [];
  const titled = context.records
    .values()
    .filter(({ type }) => type === 'card' || type === 'material');
  return Array.from(titled, ({ body }) => String(body.title)).filter((title) => {
    const known = title.trim().toLowerCase();
    return known.includes(wanted) || wanted.includes(known);
  });
}

/**
 * An experiment's plan is one thing, in whatever version. What the status of a card rests on goes
 * with the status, while a link in its text stays.
 */
function leadsTo({ rel, target }: Reference, { id, repository, revision }: RecordTarget): boolean {
  if (target.kind !== 'record' || target.id !== id || rel === 'assessment') return false;
  return rel === 'related' || (target.repository === repository && target.revision === revision);
}

/** The link says where to look; a passage that was cited before stays cited. */
function place(reference: Reference, { query }: TransportLink): Reference {
  if (!query) return reference;
  const { quote } = reference.locator ?? {};
  const { page, ...members } = Object.fromEntries(new URLSearchParams(query));
  const locator = { quote, ...members, page: Number(page) || page } as CiteLocator;
  return { ...reference, ...placeAt(locator) };
}
