/*
 * Stands in for the conversation of a host, so that a benchmark can let an agent talk without
 * running one. The finished runs are made once and stay as they are; only the live run changes,
 * when `talk` lengthens its message and tells the subscribers its id. They get no text with that
 * and have to read the run again.
 */
import { randomUUID } from 'node:crypto';
import type { Conversation } from '#host/services';
import type { RunView } from '#rules/presentation/run-view';

/** Years of finished turns, and one in which an agent talks. */
export class PlayedConversation implements Partial<Conversation> {
  readonly active = { id: randomUUID() };
  readonly activeRuns = new Map([[this.active.id, null]]);
  readonly #finished: readonly RunView[];
  readonly #listeners = new Set<(run: string) => void>();
  /**
   * Fields are set in their order here, so `active` has to come before this one and the map above.
   */
  #live = createRun(this.active.id, { status: 'running', text: 'The first word' });

  constructor(turns: number) {
    this.#finished = Array.from({ length: turns }, () =>
      createRun(randomUUID(), { status: 'completed', text: 'What was found. '.repeat(50) }),
    );
  }

  talk(): void {
    const [message = { id: '', text: '' }] = this.#live.messages;
    // Puts a new run in place of the old instead of changing it, so that a run handed out earlier
    // keeps its text. Each call adds 9 characters, and the activities are shared between the
    // versions.
    this.#live = { ...this.#live, messages: [{ ...message, text: `${message.text} and more` }] };
    for (const tell of this.#listeners) tell(this.active.id);
  }

  async run(): Promise<RunView> {
    return this.#live;
  }

  async runs(): Promise<readonly RunView[]> {
    // The live run comes first, as the newest.
    return [this.#live, ...this.#finished];
  }

  async conversations() {
    return [{ id: 'start', updatedAt: this.#live.createdAt }];
  }

  async goals() {
    return {};
  }

  async sourceOf(ids: readonly string[]) {
    return new Map(ids.map((id) => [id, this.active.id]));
  }

  subscribe(listener: (run: string) => void) {
    this.#listeners.add(listener);
    // Subscribers are kept in a set: a listener that subscribes twice is told once, and either of
    // the returned functions removes it.
    return () => this.#listeners.delete(listener);
  }

  subscribeTitles() {
    return () => {};
  }

  async stop() {}
}

function createRun(
  id: string,
  { status, text }: Pick<RunView, 'status'> & { text: string },
): RunView {
  // The activities share this one string of 1,050 characters, but as JSON it is repeated: 21,000
  // characters for each run, and 42 million for 2,000 runs.
  const output = 'one line of what a program printed\n'.repeat(30);
  const activities = Array.from({ length: 20 }, (_, index) => ({
    id: `${index}`,
    type: 'command',
    status: 'completed',
    command: 'grep -rn something src',
    aggregated_output: output,
  }));
  const createdAt = new Date().toISOString();
  const messages = [{ id: 'answer', text }];
  return {
    id,
    status,
    createdAt,
    conversation: 'start',
    summary: '',
    messages,
    activities,
    timeline: [],
  };
}
