/*
 * Turns an incoming message into a turn whose response is still null, and reads a stored turn back
 * as a message record. The writing half settles id, conversation and role, puts text and external
 * references into files unless the turn is temporary, and returns a write that its caller has to
 * carry out. The reading half drops what merely serves storage and turns the review handle back
 * into cites.
 */
import { randomUUID } from 'node:crypto';
import { actorFromLegacyAuthor, legacyAuthorFromActor } from '#research/records/authors';
import { rootOf } from '#view/version-handle';
import { conversationIdPattern, turnIdPattern } from '#yarex4/format';
import type { JsonObject, Turn } from '#yarex4/types';
import {
  type ConversationWrite,
  conversationOf,
  type RecordToWrite,
  type WritingRoom,
} from './conversation-write.ts';
import { DocumentFiles } from './document-files.ts';
import { filledMembers } from './filled-members.ts';
import type { HostRecord, MessageBody } from './host-record.ts';

/** A copy of a conversation with another tool, as it was when the message was sent. */
interface ExternalReference extends JsonObject {
  readonly copy?: { readonly sha256: string };
}

interface MessageInput extends Partial<MessageBody> {
  readonly temporary?: boolean;
  readonly externalReferences?: readonly ExternalReference[];
  readonly remoteContextHistory?: readonly unknown[];
}

/** Begins a turn, which then waits for its answer. */
export async function writeMessage(
  room: WritingRoom,
  { id: wanted, author, time, cites, body }: RecordToWrite<MessageInput>,
): Promise<ConversationWrite> {
  // The returned id can differ from the wanted one, so a caller has to go on with the id in the
  // result.
  const id = turnIdPattern.test(wanted) ? wanted : randomUUID();
  // This is false where the pattern fails and undefined where no conversation was given; both lead
  // to 'start' on the next line.
  const known = conversationIdPattern.test(String(body.conversation)) && body.conversation;
  const conversation = known || 'start';
  const role = roles.find((each) => each === body.role) ?? 'user';
  const kept = body.temporary ? null : await keepInWorkspace(room, { id, body });
  // Later spreads win. kept.request has to come last, since its text and its references with
  // copyPath replace those taken straight from the body. Of the remote history the last 40 entries
  // stay: of 50, those from the 11th on.
  const turn: Turn = {
    format: 'yarex.turn/4.1',
    id,
    conversation,
    createdAt: time,
    request: {
      role,
      author: actorFromLegacyAuthor(author, { defaultKind: role === 'host' ? 'agent' : 'human' }),
      text: body.text ?? '',
      operation: body.operation,
      effort: body.effort ?? undefined,
      ...filledMembers(body, requestMembers),
      ...filledMembers({
        remoteContextHistory: body.remoteContextHistory?.slice(-40),
        reviewHandle: cites.find((cite) => cite.as === 'sylvent.review')?.record,
      }),
      ...kept?.request,
    },
    response: null,
    refs: kept?.refs,
  };
  if (!kept) return { id, temporaryTurn: turn };
  // The conversation's own document joins the write just when the room holds no meta for it yet.
  const isNew = !room.conversations.get(conversation)?.meta;
  const meta = conversationOf(room.conversations, { id: conversation, createdAt: time });
  return { id, message: '发送对话消息', turn, ...(isNew && { conversation: meta }) };
}

const roles = ['user', 'host', 'agent'] as const;

/**
 * Members that are neither listed here nor set by writeMessage itself are dropped.
 * externalReferences is listed for temporary turns, which have no kept.request to supply it.
 */
const requestMembers = [
  'focus',
  'externalReferences',
  'workspaceReferences',
  'mineruChoiceRequired',
  'model',
  'platformScope',
  'platformMode',
  'temporary',
  'access',
  'uiLanguage',
  'priority',
  'runner',
  'remoteExecution',
  'review',
  'tracking',
  'goalContinuation',
];

/** What is too long for the document, or only on this machine, goes where others find it, too. */
async function keepInWorkspace(
  room: WritingRoom,
  { id, body }: { id: string; body: MessageInput },
): Promise<Pick<Turn, 'refs'> & { request: object }> {
  const files = new DocumentFiles(room);
  const { text, file: textFile } = await files.keepText(body.text ?? '', {
    path: `uploads/.internal/messages/${id.slice(0, 12)}-request.md`,
    mediaType: 'text/markdown',
    key: 'request-text',
    rel: 'content',
  });
  const externalReferences: ExternalReference[] = [];
  for (const reference of body.externalReferences ?? []) {
    const hash = reference.copy?.sha256;
    const copy = await files.placeStored(hash, {
      path: `uploads/.internal/context/${hash?.slice(0, 16)}.md`,
      mediaType: 'text/markdown',
      key: 'ext-',
      rel: 'input',
    });
    // Where placeStored gives no copy, the reference is kept as it came, without a copyPath.
    externalReferences.push({ ...reference, ...(copy && { copyPath: copy.path }) });
  }
  return {
    refs: files.refs,
    request: { text, ...filledMembers({ textFile, externalReferences }) },
  };
}

export function messageOf({ id, conversation, createdAt, request }: Turn): HostRecord<MessageBody> {
  // textFile stays out of the body; withLongParts reads it from the turn when the whole text is
  // wanted.
  const { author, textFile: _, reviewHandle, ...said } = request;
  const kind = request.role === 'host' ? 'agent' : 'human';
  return {
    id,
    type: 'sylvent.message',
    author: legacyAuthorFromActor(author, { fallback: { kind, name: 'User' } }),
    time: createdAt,
    cites: reviewedBy(request).map((record) => ({ as: 'sylvent.review', record })),
    body: { focus: [], ...said, conversation },
  };
}

/** The execution whose result the message hands over: as one version, and as whatever becomes of it. */
function reviewedBy({ reviewHandle, review }: Turn['request']): string[] {
  // A handle found among the cites at writing goes before review.start. The Set leaves one cite
  // instead of two where a handle is its own root.
  const reviewed = reviewHandle || (review as { start?: string } | undefined)?.start;
  return typeof reviewed === 'string' ? [...new Set([reviewed, rootOf(reviewed)])] : [];
}
