import type { ConversationMeta, StoredConversation, Turn } from '#yarex4/types';
import { inFileOrder } from './file-order.ts';

interface OpenConversation {
  meta: ConversationMeta | null;
  readonly turns: Map<string, Turn>;
}

/** Conversations with changes on top: those of the context itself are shared, and stay as they are. */
export class ConversationDraft {
  readonly #before: ReadonlyMap<string, StoredConversation>;
  readonly #opened = new Map<string, OpenConversation>();

  constructor(before: ReadonlyMap<string, StoredConversation> = new Map()) {
    this.#before = before;
  }

  /** The conversation with this id, to be changed. */
  open(id: string): OpenConversation {
    let conversation = this.#opened.get(id);
    if (!conversation) {
      const { meta = null, turns } = this.#before.get(id) ?? {};
      conversation = { meta, turns: new Map(turns) };
      this.#opened.set(id, conversation);
    }
    return conversation;
  }

  finish(): ReadonlyMap<string, StoredConversation> {
    const conversations = new Map(this.#before);
    for (const [id, { meta, turns }] of this.#opened) {
      if (meta || turns.size > 0) conversations.set(id, { meta, turns: inFileOrder(turns) });
      else conversations.delete(id);
    }
    return inFileOrder(conversations);
  }
}
