import { isDeepStrictEqual } from 'node:util';
import { isLink, normalizeLinks } from '#research/records/links';
import { parentRel } from '#research/records/projection';
import { buildReferences, type ReferenceInput } from '#research/records/references';
import type { ResearchRoom } from '#research/research-room';
import type { CardBody, Reference } from '#yarex4/types';
import { type CardFields, setFields } from './fields.ts';
import { parentRef } from './parent.ts';
import type { Card } from './status.ts';

export interface CardChange extends CardFields {
  /** All that the card rests on or mentions, besides the links in its text. */
  readonly refs?: readonly ReferenceInput[];
  readonly parentId?: string | null;
}

export type CardRoom = Pick<
  ResearchRoom,
  'context' | 'graph' | 'native' | 'nativeTarget' | 'read' | 'record' | 'saveRecord'
> &
  Parameters<typeof buildReferences>[0];

/** A card, or what is known of a new one. */
type Draft = Omit<Card, 'body'> & { readonly body: Partial<CardBody> };

/** The card after a change; whether it may keep its status is left open. */
export async function reviseCard(
  room: CardRoom,
  previous: Draft,
  { patch, byAgent }: { patch: CardChange; byAgent: boolean },
): Promise<Card> {
  const { id } = previous;
  const { parentId, refs: given } = patch;
  const content = given && patch.content === undefined ? await readText(room, id) : patch.content;
  const body = setFields(previous.body, { ...patch, content }, { byAgent });
  const parent = parentRef(room.context.records, { parentId, card: id });
  let refs = previous.refs;
  if (given) {
    const options = { self: id, role: body.role, kept: refs };
    refs = addOwn(await buildReferences(room, given, options), refs);
  }
  if (parentId !== undefined) refs = refs.filter(({ rel }) => rel !== parentRel);
  const linked = await normalizeLinks(room, { body, refs: parent ? [...refs, parent] : refs });
  return { ...previous, ...linked };
}

/** With links to records. In the stored text they name references, which may soon be others. */
async function readText(room: CardRoom, id: string): Promise<string> {
  return (await room.record(id)).body.content as string;
}

/** Adds what callers do not set, but see in the same list, and so may have sent back. */
function addOwn(given: readonly Reference[], before: readonly Reference[]): Reference[] {
  const own = before.filter((ref) => ['assessment', parentRel].includes(ref.rel) || isLink(ref));
  const isAgain = ({ key, target }: Reference) =>
    own
      .filter((ref) => ref.key === key || ref.rel === 'assessment')
      .some((ref) => isDeepStrictEqual(ref.target, target));
  return [...given.filter((ref) => !isAgain(ref)), ...own];
}
