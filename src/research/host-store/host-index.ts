import { byteOrder } from '#base/byte-order';
import { type Outline, RecordGraph } from '#core/record-graph';
import type { ConversationMeta, StoredConversation, Turn } from '#yarex4/types';
import { breakOf } from './conversation-break.ts';
import { titleOf } from './conversation-title.ts';
import type { HostRecord } from './host-record.ts';
import { messageOf } from './message.ts';
import { paperWorksOf } from './paper-work.ts';
import { turnOf } from './turn.ts';

type StoredDocument = ConversationMeta | Turn;

export interface HostEntry {
  readonly record: HostRecord;
  /** The turn that it was made from. */
  readonly turn?: Turn;
}

/** The records that one state of the conversations is read as. */
export class HostIndex {
  readonly documents: readonly StoredDocument[];
  readonly entries = new Map<string, HostEntry>();
  readonly graph = new RecordGraph();

  constructor(documents: readonly StoredDocument[]) {
    this.documents = documents;
    for (const entry of documents.flatMap(entriesOf)) {
      const { id } = entry.record;
      this.entries.set(id, entry);
      this.graph.add(id, outlineOf(entry.record));
    }
  }
}

export function outlineOf({ type, cites }: Pick<HostRecord, 'type' | 'cites'>): Outline {
  return { type, cites: cites.flatMap(({ record = [] }) => record) };
}

/** The conversations, then their turns in the order in which they were begun. */
export function listDocuments(
  conversations: Iterable<StoredConversation>,
  temporary: Iterable<Turn>,
): StoredDocument[] {
  const stored = [...conversations];
  const turns = [
    ...stored.flatMap((conversation) => [...conversation.turns.values()]),
    ...temporary,
  ];
  turns.sort((a, b) => byteOrder(a.createdAt, b.createdAt));
  return [...stored.flatMap(({ meta }) => meta ?? []), ...turns];
}

/** A document never changes, and thousands stay as they are when one is added. */
const known = new WeakMap<StoredDocument, readonly HostEntry[]>();

function entriesOf(document: StoredDocument): readonly HostEntry[] {
  const entries =
    known.get(document) ??
    ('request' in document ? entriesOfTurn(document) : entriesOfConversation(document));
  known.set(document, entries);
  return entries;
}

function entriesOfConversation(meta: ConversationMeta): HostEntry[] {
  const begin = meta.id === 'start' ? null : breakOf(meta); // the first has no beginning of its own
  const records = [begin, titleOf(meta), ...paperWorksOf(meta)];
  return records.flatMap((record) => (record ? { record } : []));
}

function entriesOfTurn(turn: Turn): HostEntry[] {
  return [messageOf(turn), turnOf(turn)].flatMap((record) => (record ? { record, turn } : []));
}
