/*
 * Translates between the record that begins a conversation and the stored document of that
 * conversation. `writeBreak` builds the document and, for an imported conversation, first puts its
 * copy and transcript into the workspace, so that paths and references to them can be stored along
 * with it. `breakOf` goes the other way and derives the record from the document, filling in
 * hashes from the references where the document names only paths.
 */
import { randomUUID } from 'node:crypto';
import { attribution, legacyAuthorFromActor } from '#research/records/authors';
import type { Author } from '#view/projected-record';
import { hexOf } from '#yarex4/file-identity';
import { conversationIdPattern } from '#yarex4/format';
import type { ConversationMeta, JsonObject } from '#yarex4/types';
import type { ConversationWrite, RecordToWrite, WritingRoom } from './conversation-write.ts';
import { DocumentFiles } from './document-files.ts';
import { filledMembers } from './filled-members.ts';
import type { HostBody, HostRecord } from './host-record.ts';

interface BreakBody extends HostBody {
  readonly title?: string;
  /** The card that the conversation is about. */
  readonly cardId?: string;
  readonly fork?: { readonly from: string };
  /** The conversation with another tool that this one continues. */
  readonly imported?: ImportedConversation;
}

interface ImportedConversation extends JsonObject {
  readonly copy?: { readonly sha256: string; readonly byteSize: number };
  readonly transcript?: { readonly sha256: string; readonly byteSize: number };
  /** Where the workspace has them. */
  readonly copyPath?: string;
  readonly transcriptPath?: string;
}

/** Begins a conversation. */
export async function writeBreak(
  room: WritingRoom,
  { id: wanted, author, time, body }: RecordToWrite<BreakBody>,
): Promise<ConversationWrite> {
  // An id that does not fit the pattern, such as the empty one of a record without an id, is
  // replaced. The store hands the returned id in again when it has to repeat a commit.
  const id = conversationIdPattern.test(wanted) ? wanted : randomUUID();
  const { title, cardId, fork, imported } = body;
  const files = new DocumentFiles(room);
  const conversation = {
    format: 'yarex.conversation/4.1',
    id,
    createdAt: time,
    updatedAt: time,
    ...filledMembers({
      title,
      cardId,
      fork: fork && { from: fork.from },
      imported: imported && (await keepImported(imported, { id, files })),
    }),
    attribution: [attribution(author as Author)],
    refs: files.refs,
  };
  return { id, message: '新建对话', conversation };
}

async function keepImported(
  imported: ImportedConversation,
  { id, files }: { id: string; files: DocumentFiles },
): Promise<ImportedConversation> {
  // Only the first twelve characters of the id go into the name: `f47ac10b-58cc-4372` gives
  // `f47ac10b-58c`. The keys below have no hyphen at the end and so stay without a number, which
  // suits files that occur once in a conversation.
  const name = `uploads/.internal/imported/${id.slice(0, 12)}`;
  const copy = await files.placeStored(imported.copy?.sha256, {
    path: `${name}.md`,
    mediaType: 'text/markdown',
    key: 'imported-copy',
    rel: 'content',
  });
  const transcript = await files.placeStored(imported.transcript?.sha256, {
    path: `${name}-messages.json`,
    mediaType: 'application/json',
    key: 'imported-transcript',
    rel: 'file',
  });
  // The hashes stay in any case; a path is set only for a file whose bytes were found here, and
  // then replaces one that came with the input.
  return {
    ...imported,
    ...(copy && { copyPath: copy.path }),
    ...(transcript && { transcriptPath: transcript.path }),
  };
}

/** The record that a stored conversation is read as. */
export function breakOf(meta: ConversationMeta): HostRecord {
  const { id, createdAt, title, autoTitle, customTitle, pinned, deletedAt, cardId, fork } = meta;
  // A title that merely repeats the automatic one is withheld here, since `titleOf` gives it in a
  // record of its own. With title and `autoTitle` both "Growth" and neither a custom title nor a
  // card, it does not count as fixed; with a card it does.
  const isFixed = customTitle || cardId || title !== autoTitle;
  return {
    id,
    type: 'sylvent.conversation-break',
    author: legacyAuthorFromActor(meta.attribution?.[0]),
    time: createdAt,
    cites: [],
    body: filledMembers({
      title: isFixed && title,
      customTitle,
      pinned,
      deletedAt,
      cardId,
      fork,
      imported: identifyImported(meta),
    }),
  };
}

/** Conversations from other computers may name the files without saying what they hold. */
function identifyImported({ imported, refs = [] }: ConversationMeta): HostBody | undefined {
  if (!imported) return undefined;
  // The references hold digest and size of each file, so the path is enough to look them up. A
  // path without a matching reference yields nothing.
  const files = refs.map(({ target }) => target).filter((target) => target.kind === 'file');
  const identify = (path: unknown) => {
    const file = path ? files.find((each) => each.path === path) : undefined;
    return file && { sha256: hexOf(file.digest), byteSize: file.size };
  };
  const { copyPath, transcriptPath } = imported;
  // What the document says itself comes last and wins over what was derived from the references.
  return {
    ...filledMembers({ copy: identify(copyPath), transcript: identify(transcriptPath) }),
    ...imported,
  };
}
