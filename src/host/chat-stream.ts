/*
 * Holds a server-sent event stream open for each page and turns changes of runs and titles into
 * frames. All texts of a response pass through one `PacedWriter`, under a key for each subject, so
 * changes that pile up behind a slow reader become one frame. What a page was last told is kept
 * for that page alone, which lets a growing run go out as appended text.
 */
import type { ServerResponse } from 'node:http';
import type { ChatEvent } from '#api/state';
import { briefRun } from '#rules/presentation/run-briefs';
import { isActiveRun, type RunView } from '#rules/presentation/run-view';
import { PacedWriter } from './chat-stream/paced-writer.ts';
import { canSendTextDelta, textDelta } from './chat-stream/text-delta.ts';
import type { Conversation } from './services.ts';

interface Source {
  readonly directory: string;
  readonly conversation: Conversation;
}

/** Tells pages of the runs of a project as they go on. */
export class ChatStreams {
  readonly #open = new Set<() => void>();

  /** Answers a request until the page leaves or the project closes. */
  open(response: ServerResponse, source: Source): void {
    const { directory, conversation } = source;
    const writer = new PacedWriter(response);
    const describe = describeRuns(source);
    // The run is read when the writer gets to it. A plan that is replaced before then never
    // touches `told`, so the next delta still starts from what the page was told.
    const follow = (run: string) => writer.plan(run, async () => frame(await describe(run)));
    response.writeHead(200, headers);
    writer.plan('start', () => ': ok\n\n');
    const ping = setInterval(() => writer.plan('ping', () => ': ping\n\n'), 20_000).unref();
    const undo = [
      () => clearInterval(ping),
      conversation.subscribe(follow),
      conversation.subscribeTitles((change) => {
        const event = frame({ type: 'conversation-title', directory, ...change });
        writer.plan(`title of ${change.conversation}`, () => event);
      }),
      () => response.end(),
    ];
    const close = () => {
      this.#open.delete(close);
      // `splice` empties the list first: `response.end()` leads to a `close` event, and that
      // second call finds nothing left to undo.
      for (const step of undo.splice(0)) step();
    };
    this.#open.add(close);
    response.once('close', close);
    // Nothing is in `told` yet, so a page that joins midway gets these runs whole.
    for (const run of conversation.activeRuns.keys()) follow(run);
  }

  closeAll(): void {
    for (const close of this.#open) close();
  }
}

const headers = {
  'content-type': 'text/event-stream; charset=utf-8',
  'cache-control': 'no-store',
  connection: 'keep-alive',
  'x-content-type-options': 'nosniff',
  'x-accel-buffering': 'no',
};

/** For one page: all of a run, or only the text that it has more than last time. */
function describeRuns({ directory, conversation }: Source): (run: string) => Promise<ChatEvent> {
  const told = new Map<string, RunView>();
  return async (id) => {
    const run = briefRun(await conversation.run(id));
    const previous = told.get(id);
    // A run that is no longer active is dropped, which keeps the map small and has it sent whole
    // should it go on.
    if (isActiveRun(run)) told.set(id, run);
    else told.delete(id);
    return canSendTextDelta(previous, run)
      ? { type: 'run-delta', directory, ...textDelta(previous, run) }
      : { type: 'run', directory, activeRunId: conversation.active?.id, run };
  };
}

function frame(event: ChatEvent): string {
  return `data: ${JSON.stringify(event)}\n\n`;
}
