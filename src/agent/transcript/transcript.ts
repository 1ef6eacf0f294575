import { isObject } from '#base/is-object';
import type {
  Activity,
  TimelineEntry,
  TranscriptMessage,
  TranscriptView,
} from '#rules/presentation/transcript-view';
import { ActivityList } from './activity-list.ts';
import { ItemList } from './item-list.ts';
import { storedLines } from './stored-lines.ts';
import type {
  ItemEventType,
  TokenUsage,
  TokenUsageInfo,
  TranscriptEvent,
  TranscriptItem,
} from './transcript-events.ts';
import { type TroubleOptions, TurnTrouble } from './turn-trouble.ts';

export { maxNetworkReconnects } from './turn-trouble.ts';

export interface TranscriptOptions extends TroubleOptions {
  /** How many characters of what tools print are kept whole. */
  readonly wholeCharacters?: number;
}

/** When a message began to be written, and when it last grew, on the host's monotonic clock. */
export interface MessageTiming {
  readonly id: string;
  readonly firstAt: number;
  readonly lastAt: number;
}

type ItemEvent = Extract<TranscriptEvent, { item: TranscriptItem }>;

/** What an agent says and does in one turn, as its events tell it, and what became of the turn. */
export class Transcript extends TurnTrouble {
  threadId: string | null = null;
  turnCompleted = false;
  usage: TokenUsage | null = null;
  /** Whoever runs the agent sets it. */
  tokenUsageInfo: TokenUsageInfo | null = null;
  /** The agent does not know the model, and can only guess how much fits into its context. */
  fallbackModelMetadata = false;
  lastMessageTiming: MessageTiming | null = null;
  readonly #messages = new ItemList<TranscriptMessage>();
  readonly #activities: ActivityList;
  readonly #timeline: TimelineEntry[] = [];
  readonly #listeners = new Set<() => void>();

  constructor({ wholeCharacters = 16_000_000, ...options }: TranscriptOptions = {}) {
    super(options);
    this.#activities = new ActivityList(wholeCharacters);
  }

  /** Reads the log of a turn that is over. */
  static async from(log: Uint8Array): Promise<Transcript> {
    const transcript = new Transcript({ wholeCharacters: Number.POSITIVE_INFINITY });
    for await (const line of storedLines(log)) transcript.push(line);
    transcript.reconnecting = null;
    return transcript;
  }

  get messages(): readonly TranscriptMessage[] {
    return this.#messages.items;
  }

  get activities(): readonly Activity[] {
    return this.#activities.items;
  }

  get timeline(): readonly TimelineEntry[] {
    return this.#timeline;
  }

  view(): TranscriptView {
    const { messages, activities, timeline, reconnecting } = this;
    return { messages, activities, timeline, ...(reconnecting && { reconnecting }) };
  }

  hasRunningTool(): boolean {
    return this.activities.some(
      ({ type, status, event }) =>
        type !== 'reasoning' &&
        status !== 'completed' &&
        status !== 'failed' &&
        event !== 'item.completed',
    );
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  notify(): void {
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch {
        // one view that cannot be drawn must not hold up the agent
      }
    }
  }

  /** Takes an event as a line of text; `time` is when it came. */
  push(line: string, time?: string): 'taken' | 'reconnecting' | 'unreadable' {
    let event: unknown;
    try {
      event = JSON.parse(line);
    } catch {
      return 'unreadable'; // programs print other things as well
    }
    return this.take(Object(event), time);
  }

  take(event: TranscriptEvent, time?: string): 'taken' | 'reconnecting' {
    const outcome = this.#read(event, time);
    this.notify();
    return outcome;
  }

  #read(event: TranscriptEvent, time?: string): 'taken' | 'reconnecting' {
    switch (event.type) {
      case 'thread.started':
        this.threadId = event.thread_id;
        break;
      case 'turn.completed':
        this.turnCompleted = true;
        this.usage = event.usage ?? null;
        this.forgetTrouble();
        break;
      case 'turn.failed':
      case 'error':
        this.usage = event.usage ?? this.usage;
        return this.takeFailure(event, time);
      case 'item.started':
      case 'item.updated':
      case 'item.completed':
        if (isObject(event.item)) this.#readItem(event, time);
    }
    return 'taken';
  }

  #readItem({ type: event, item }: ItemEvent, time?: string): void {
    if (item.type !== 'error') this.forgetTrouble();
    else if (/^Model metadata for .* not found/.test(String(item.message))) {
      this.fallbackModelMetadata = true;
      return; // there is nothing that the user could do about it
    }
    if (item.type === 'agent_message') this.#readMessage(item, time);
    else this.#readActivity(item, event);
  }

  #readActivity(item: TranscriptItem, event: ItemEventType): void {
    const id = item.id ?? `activity-${this.activities.length}`;
    const isNew = this.#activities.put({ ...item, id, event });
    if (isNew) this.#timeline.push({ type: 'activity', id });
  }

  #readMessage({ id: givenId, text, phase }: TranscriptItem, time?: string): void {
    const id = givenId || `message-${this.messages.length}`;
    const earlier = this.#messages.find(id);
    const isNew = this.#messages.put({
      ...(time && { createdAt: time }),
      ...earlier,
      id,
      text: typeof text === 'string' ? text : (earlier?.text ?? ''),
      ...((phase === null || typeof phase === 'string') && { phase }),
    });
    if (isNew) this.#timeline.push({ type: 'message', id });
    if (text && typeof text === 'string') this.#noteWriting(id);
  }

  #noteWriting(id: string): void {
    const now = performance.now();
    const { lastMessageTiming: last } = this;
    this.lastMessageTiming = { id, firstAt: last?.id === id ? last.firstAt : now, lastAt: now };
  }
}
