import type {
  EventEntry,
  ItemEventType,
  TranscriptItem,
} from '#agent/transcript/transcript-events';
import { LongOutput } from './long-output.ts';
import { type TextParts, type ThreadItem, translateThreadItem } from './thread-item.ts';

/** The items that Codex is working on: it sends them in pieces, and who watches gets them whole. */
export class OpenItems {
  readonly #items = new Map<string, OpenItem>();
  readonly #messages = new Map<unknown, TranscriptItem>();

  /** The reply; where the agent only remarked on its work, the last remark. */
  get lastMessageText(): string {
    const messages = [...this.#messages.values()].filter(({ text }) => text);
    const answer = messages.findLast(({ phase }) => phase !== 'commentary');
    return String((answer ?? messages.at(-1))?.text ?? '');
  }

  /** The events that a notification stands for; none when it is not about an item. */
  take(method: string, params: ItemParams): EventEntry[] {
    const { item, itemId, delta } = params;
    if (item?.id && method === 'item/started') return this.#start(item.id, item);
    if (item?.id && method === 'item/completed') return this.#complete(item.id, item);
    return itemId && delta ? this.#grow(itemId, { method, params }) : [];
  }

  /** Closes all items, and tells of the pieces that no stored event tells of. */
  flush(): EventEntry[] {
    const grown = [...this.#items.values()].filter(({ hasGrown }) => hasGrown);
    this.#items.clear();
    return grown.flatMap(({ item }) => this.#tell('item.updated', item));
  }

  #start(id: string, item: ThreadItem): EventEntry[] {
    this.#items.set(id, { item, hasGrown: false });
    return this.#tell('item.started', item);
  }

  #complete(id: string, item: ThreadItem): EventEntry[] {
    const open = this.#items.get(id)?.item;
    this.#items.delete(id);
    return this.#tell('item.completed', item, { open });
  }

  #grow(id: string, piece: Piece): EventEntry[] {
    const open = this.#items.get(id)?.item;
    const item = addPiece(open ?? { id }, piece);
    if (!item) return [];
    const started = open ? [] : this.#start(id, { id, type: item.type });
    this.#items.set(id, { item, hasGrown: true });
    return [...started, ...this.#tell('item.updated', item, { ephemeral: true })];
  }

  #tell(
    type: ItemEventType,
    item: ThreadItem,
    { open, ephemeral = false }: { open?: ThreadItem; ephemeral?: boolean } = {},
  ): EventEntry[] {
    const shown = translateThreadItem(item, open);
    if (!shown) return [];
    if (shown.type === 'agent_message') this.#messages.set(shown.id, shown);
    return [{ event: { type, item: shown }, ephemeral }];
  }
}

interface OpenItem {
  readonly item: ThreadItem;
  readonly hasGrown: boolean;
}

export interface ItemParams {
  readonly item?: ThreadItem;
  readonly itemId?: string;
  readonly delta?: string;
  readonly summaryIndex?: number;
  readonly contentIndex?: number;
}

interface Piece {
  readonly method: string;
  readonly params: ItemParams;
}

/** The item with one more piece of its text; null for a piece of something that is not shown. */
function addPiece(item: ThreadItem, { method, params }: Piece): ThreadItem | null {
  const { delta = '', summaryIndex, contentIndex } = params;
  switch (method) {
    case 'item/agentMessage/delta':
      return { ...item, type: 'agentMessage', text: (item.text ?? '') + delta };
    case 'item/reasoning/summaryTextDelta': {
      const summary = growPart(item.summary, { index: summaryIndex, delta });
      return { ...item, type: 'reasoning', summary };
    }
    case 'item/reasoning/textDelta': {
      const content = growPart(item.content, { index: contentIndex, delta });
      return { ...item, type: 'reasoning', content };
    }
    case 'item/commandExecution/outputDelta': {
      const aggregatedOutput = LongOutput.from(item.aggregatedOutput).add(delta);
      return { ...item, type: 'commandExecution', aggregatedOutput };
    }
    default:
      return null;
  }
}

/** Parts may come in any order, and so are kept by their number. */
function growPart(
  parts: TextParts | null | undefined,
  { index = 0, delta }: { index?: number; delta: string },
): TextParts {
  return { ...parts, [index]: (parts?.[index] ?? '') + delta };
}
