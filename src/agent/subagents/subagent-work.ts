import { ActivityList } from '#agent/transcript/activity-list';
import type {
  TimelineEntry,
  TranscriptMessage,
  TranscriptView,
} from '#rules/presentation/transcript-view';
import { readActivity } from './session-activity.ts';
import { type SessionRecord, textOf } from './session-record.ts';
import { readTask } from './session-task.ts';
import { atWork, nextState, type WorkState } from './work-state.ts';

export interface WorkView extends TranscriptView, WorkState {
  readonly task: string | null;
}

export interface WorkOptions {
  /** By which other agents address this one. */
  readonly path: string | null;
  /** Makes the ids differ from those of other agents. */
  readonly prefix: string;
}

/** What a subagent was told, said and did, as the records of its session tell it. */
export class SubagentWork {
  readonly #options: WorkOptions;
  readonly #activities = new ActivityList(4_000_000);
  #messages: TranscriptMessage[] = [];
  #timeline: TimelineEntry[] = [];
  #hasMessageEvents = false;
  #task: string | null = null;
  #state = atWork;

  constructor(options: WorkOptions) {
    this.#options = options;
  }

  view(): WorkView {
    return {
      ...this.#state,
      task: this.#task,
      messages: [...this.#messages],
      activities: [...this.#activities.items],
      timeline: [...this.#timeline],
    };
  }

  /** `position` is that of the record in its log. */
  take(record: SessionRecord, position: number): void {
    const { path, prefix } = this.#options;
    this.#state = nextState(this.#state, record);
    if (this.#messages.length === 0) this.#task ??= readTask(record, path);
    this.#takeMessage(record, `${prefix}m${position}`);
    const find = (id: string) => this.#activities.find(id);
    const activity = readActivity(record, { prefix, position, find });
    if (!activity) return;
    const event = activity.status === 'in_progress' ? 'item.started' : 'item.completed';
    const isNew = this.#activities.put({ ...activity, event });
    if (isNew) this.#timeline.push({ type: 'activity', id: activity.id });
  }

  /** Older logs tell of each message twice, and the events are meant for people. */
  #takeMessage({ type, payload, timestamp: createdAt }: SessionRecord, id: string): void {
    const isEvent = type === 'event_msg' && payload.type === 'agent_message';
    const isItem = type === 'response_item' && payload.role === 'assistant';
    if (isEvent && !this.#hasMessageEvents) {
      this.#hasMessageEvents = true;
      this.#messages = [];
      this.#timeline = this.#timeline.filter((entry) => entry.type !== 'message');
    }
    const text = isEvent
      ? payload.message
      : isItem && !this.#hasMessageEvents && textOf(payload.content);
    if (!text) return;
    this.#messages.push({ id, text, phase: payload.phase ?? null, createdAt });
    this.#timeline.push({ type: 'message', id });
  }
}
