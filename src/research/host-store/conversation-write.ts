import type { Cite } from '#view/projected-record';
import type { ConversationMeta, StoredConversation, Turn } from '#yarex4/types';
import type { FilePlaces } from './document-files.ts';
import type { HostBody } from './host-record.ts';
import type { TemporaryTurns } from './temporary-turns.ts';
import type { TranscriptTools } from './transcript-tools.ts';

export type Conversations = ReadonlyMap<string, StoredConversation>;

/** What the writing of a record works with. */
export interface WritingRoom extends FilePlaces {
  /** As the newest commit has them. */
  readonly conversations: Conversations;
  readonly temporary: TemporaryTurns;
  readonly transcripts: TranscriptTools | null;
}

export interface RecordToWrite<Body = HostBody> {
  readonly id: string;
  readonly author: unknown;
  readonly time: string;
  readonly cites: readonly Cite[];
  readonly body: Body;
}

/** What becomes of a record: the documents to store, if any. */
export interface ConversationWrite {
  /** The id under which the record can be read. */
  readonly id: string;
  /** The commit message. */
  readonly message?: string;
  readonly conversation?: ConversationMeta;
  readonly turn?: Turn;
  /** Stays on this machine. */
  readonly temporaryTurn?: Turn;
}

/** The document of a conversation, which may not have one yet. */
export function conversationOf(
  conversations: Conversations,
  { id, createdAt }: { id: string; createdAt: string },
): ConversationMeta {
  const format = 'yarex.conversation/4.1';
  return conversations.get(id)?.meta ?? { format, id, createdAt, updatedAt: createdAt };
}

export function findTurn(conversations: Conversations, id: string): Turn | undefined {
  for (const { turns } of conversations.values()) {
    const turn = turns.get(id);
    if (turn) return turn;
  }
  return undefined;
}
