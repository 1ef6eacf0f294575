/*
 * Adds a card to the research, or changes one that is there. Both paths refuse old field names,
 * let `reviseCard` build the new card from a previous one and a patch, save it, and return what
 * the room's view shows afterwards. A card that is to be proven is first saved as untested;
 * `prove` then reads the stored card by its id and raises its status, so the save has to come
 * first. An update also guards against a caller who read an older version.
 */
import { cutText } from '#base/cut-text';
import { failure } from '#base/failure';
import { isText } from '#core/record-values';
import { newRecord } from '#research/records/new-record';
import { referToVersion } from '#research/records/version-reference';
import type { CardNode } from '#view/board';
import type { Author } from '#view/projected-record';
import { rootOf } from '#view/version-handle';
import { isType, type JsonObject } from '#yarex4/types';
import { prove } from './cards/proofs.ts';
import { type CardChange, type CardRoom, reviseCard } from './cards/revision.ts';
import { settleStatus, withStatus } from './cards/status.ts';
import { relateRaw } from './relations.ts';

export interface CardInput extends CardChange {
  readonly content: string;
  readonly readingIndex?: JsonObject;
  /** The objects that led to this card, with the meaning and the kind of these relations. */
  readonly from?: readonly string[];
  readonly relation?: string;
  readonly relationType?: string;
}

/** Makes a commit for the card, one for each relation that leads to it, and two for its proof. */
export async function addCard(
  room: CardRoom,
  input: CardInput,
  author?: Author,
): Promise<CardNode & { readonly relations: readonly string[] }> {
  assertNoOldFields(input);
  const { content, readingIndex, from = [] } = input;
  if (!isText(content)) throw failure('E_INPUT', '请写下卡片内容。');
  for (const origin of from) await room.native(rootOf(origin)); // fails before anything is written
  const patch = completeInput(input);
  // A blank card stands in for the previous version, so a new card passes the same checks as a
  // changed one. `byAgent` can be false here, because it matters only for a card that is already
  // marked as a reported experiment.
  const card = await reviseCard(room, blankCard(readingIndex), { patch, byAgent: false });
  const { id } = card;
  // Saved before the relations, since each of them points to this id.
  await room.saveRecord(card, { author });
  const relations: string[] = [];
  const { relation: meaning = '引出', relationType: type = 'raises' } = input;
  for (const origin of from) {
    const edge = await relateRaw(room, { from: origin, to: id, meaning, type }, author);
    relations.push(edge.id);
  }
  // Asks the input, not the card: `completeInput` has already turned `proven` into `untested`
  // there.
  if (input.status === 'proven') await prove(room, id, author);
  return { ...(await readCard(room, id)), relations };
}

/**
 * The rest still carries `from`, `relation` and the like. They do not reach the body, because
 * `setFields` picks the fields it knows by name.
 */
function completeInput({ title, content, importance, status, ...input }: CardInput): CardChange {
  const [firstLine = ''] = content.split(/\r?\n/, 1);
  return {
    ...input,
    title: isText(title) ? title.trim() : cutText(firstLine, 42),
    content,
    importance: importance ?? 3,
    status: status === 'proven' ? 'untested' : status, // until its proof is recorded
  };
}

function blankCard(readingIndex?: JsonObject) {
  const body = { extensions: { 'sylvent.card': { readingIndex } } };
  return newRecord('card', { body });
}

export interface CardPatch extends CardChange {
  /** The assessment that the status rests on. */
  readonly basis?: string;
}

export interface CardUpdate {
  readonly patch?: CardPatch;
  /** How many versions there were when the caller read the card. */
  readonly expectedVersion?: number;
  readonly author?: Author;
}

/** A proven card whose claim or sources change is proven again, in two more commits. */
export async function updateCard(
  room: CardRoom,
  id: string,
  { patch = {}, expectedVersion, author }: CardUpdate,
): Promise<CardNode> {
  assertNoOldFields(patch);
  const previous = room.context.records.get(id);
  if (!isType(previous, 'card')) throw failure('E_INPUT', '卡片不存在。');
  const version = room.graph.entity(id)?.versions.length;
  // Without an expected version the count is compared with itself and passes. A caller who read
  // version 3 while the graph holds 4 is refused.
  if ((expectedVersion ?? version) !== version) {
    throw failure('E_CONCURRENT', '卡片已更新，请重新读取。');
  }
  const revised = await reviseCard(room, previous, { patch, byAgent: author?.kind === 'agent' });
  // The status before it is settled; the check after the save needs it to notice a proof that was
  // lost.
  const { status } = revised.body;
  const cited = patch.basis && { id: patch.basis, key: 'accepted-assessment', rel: 'assessment' };
  // A cited assessment carries the status as it is, so `settleStatus` is not asked, even if the
  // claim changed. An empty `basis` counts as none.
  const card = cited
    ? withStatus(revised, { status, basis: await referToVersion(room, cited) })
    : settleStatus(previous, revised, { provesAnew: patch.status === 'proven' });
  await room.saveRecord(card, { author, previous });
  // For example, new content on a proven card leaves `proven` in `revised`, but `settleStatus`
  // makes it `untested`; that difference starts the new proof.
  if (status === 'proven' && card.body.status === 'untested') await prove(room, id, author);
  return readCard(room, id);
}

function assertNoOldFields(input: object): void {
  // The mere presence of a key is enough, even with an undefined value.
  if (['sourceId', 'sourceIds', 'evidenceIds', 'cites'].some((name) => name in input)) {
    throw failure('E_INPUT', '卡片不再使用旧字段，请改用 refs 指明出处与依据。');
  }
}

async function readCard(room: CardRoom, id: string): Promise<CardNode> {
  return (await room.read((view) => view.node(id))) as CardNode;
}
