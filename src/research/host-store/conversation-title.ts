/*
 * Stores a generated title in the document of its conversation and reads it back as a record. Both
 * directions take the record id from the conversation id, so a conversation has one title record,
 * and a later title takes the place of the earlier one.
 */
import { conversationIdPattern } from '#yarex4/format';
import type { ConversationMeta } from '#yarex4/types';
import {
  type ConversationWrite,
  conversationOf,
  type RecordToWrite,
  type WritingRoom,
} from './conversation-write.ts';
import { type HostBody, type HostRecord, sylvent } from './host-record.ts';
import { titleRecordId } from './record-ids.ts';

interface TitleBody extends HostBody {
  readonly conversation?: string;
  readonly title?: string;
  /** Until a better one is found. */
  readonly provisional?: boolean;
}

/** Gives a conversation the title that was made for it; one that somebody chose stays. */
export function writeTitle(
  { conversations }: Pick<WritingRoom, 'conversations'>,
  { time, body }: RecordToWrite<TitleBody>,
): ConversationWrite {
  const id = body.conversation || 'start';
  const autoTitle = String(body.title ?? '').trim();
  const record = { id: titleRecordId(id) };
  // An unfit id or a blank title returns the id alone. Without a message the store commits
  // nothing.
  if (!conversationIdPattern.test(id) || !autoTitle) return record;
  const meta = conversationOf(conversations, { id, createdAt: time });
  // The generated title is noted in `autoTitle` even where a chosen title or a card keeps `title`
  // as it is. `autoTitleProvisional` becomes undefined rather than false, so a final title clears
  // the mark.
  const conversation: ConversationMeta = {
    ...meta,
    title: meta.customTitle || meta.cardId ? meta.title : autoTitle,
    autoTitle,
    autoTitleProvisional: body.provisional === true || undefined,
    updatedAt: time,
  };
  return { ...record, message: '更新对话标题', conversation };
}

export function titleOf(meta: ConversationMeta): HostRecord | null {
  const { id, autoTitle, autoTitleProvisional, createdAt, updatedAt } = meta;
  if (!autoTitle) return null;
  // The time is that of the last update of the whole conversation, not necessarily of the title.
  return {
    id: titleRecordId(id),
    type: 'sylvent.conversation-title',
    author: sylvent,
    time: updatedAt ?? createdAt,
    cites: [],
    body: {
      conversation: id,
      title: autoTitle,
      ...(autoTitleProvisional && { provisional: true }),
    },
  };
}
