import type { Card } from '#research/card-status';
import { normalizeLinks } from '#research/links';
import { parentRole } from '#research/projection';
import { buildReferences, type ReferenceInput } from '#research/references';
import type { ResearchRoom } from '#research/research-room';
import { linkedKeys } from '#yarex4/linked-keys';
import type { CardBody, Reference } from '#yarex4/types';
import { type CardFields, setFields } from './fields.ts';
import { parentRef } from './parent.ts';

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
    refs = [...(await buildReferences(room, given, options)), ...refs.filter(isOwn)];
  }
  if (parentId !== undefined) refs = refs.filter(({ rel }) => rel !== parentRole);
  const linked = await normalizeLinks(room, { body, refs: parent ? [...refs, parent] : refs });
  const card = { ...previous, ...linked };
  const keys = new Set(linkedKeys(card));
  return { ...card, refs: card.refs.filter((ref) => !isLink(ref) || keys.has(ref.key)) };
}

/** With links to records. In the stored text they name references, which may soon be others. */
async function readText(room: CardRoom, id: string): Promise<string> {
  return (await room.record(id)).body.content as string;
}

/** Whether a reference is none of those that a caller sets. */
function isOwn(reference: Reference): boolean {
  return ['assessment', parentRole].includes(reference.rel) || isLink(reference);
}

/** Whether a reference was made of a link in the text, and goes with it. */
function isLink({ key, rel }: Reference): boolean {
  return rel === 'mention' && key.startsWith('link-');
}
