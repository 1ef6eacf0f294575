import type { Derived } from '#base/derived';
import { codeOf, failure } from '#base/failure';
import { createSerialQueue } from '#base/serial-queue';
import type { YarexHistory } from '#research/history';
import type { Outline } from '#view/research-graph';
import type { YarexRepository } from '#yarex4/repository';
import type { Context, Revision } from '#yarex4/types';
import type { Projector } from './projector.ts';
import { findChanges, type Snapshot, takeSnapshot } from './snapshot.ts';

interface Sources {
  readonly core: YarexRepository;
  readonly history: YarexHistory;
  readonly derived: Derived;
  readonly projector: Projector;
  /** Takes in every new state of the working tree. */
  readonly onRead: (context: Context) => void;
}

/** Follows git and the working tree. What one refresh reads is replaced as a whole. */
export class ResearchState {
  readonly #sources: Sources;
  readonly #inTurn = createSerialQueue();
  readonly #outside = new Map<string, Outline>();
  #last: Snapshot | null = null;
  #running: Promise<void> | null = null;

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  get snapshot(): Snapshot {
    if (this.#last) return this.#last;
    throw new Error('The research is read only after it was refreshed once.');
  }

  /** Whoever asks while a refresh runs gets its outcome; with `force` one that begins now. */
  refresh(force = false): Promise<void> {
    return this.#running && !force ? this.#running : this.#start(null);
  }

  /** Takes in a commit made here: nothing of the record was uncommitted, so it is all there is. */
  followCommit(revision: Revision | null): Promise<void> {
    return this.#start(revision);
  }

  /** Takes in a commit that left the research as it is. */
  follow({ before, after }: { before: Revision | null; after: Revision | null }): void {
    if (this.#last?.head === before) this.#last = { ...this.#last, head: after };
  }

  /** Takes in a version that somebody cites, but that no commit of this branch leads to. */
  addOutside(handle: string, outline: Outline): void {
    this.#outside.set(handle, outline);
    this.snapshot.graph.add(handle, outline);
  }

  #start(commit: Revision | null): Promise<void> {
    const running = this.#inTurn(() => this.#follow(commit)).finally(() => {
      if (this.#running === running) this.#running = null;
    });
    this.#running = running;
    return running;
  }

  async #follow(commit: Revision | null): Promise<void> {
    if (await this.#read(commit).catch(falseIfUncommitted)) return;
    // It may have been a commit that is being made here; while none is, only the user's own git
    // can get in the way.
    await this.#sources.core.mutate(async () => {
      for (let pass = 2; !(await this.#read(null)); pass++) {
        if (pass === 6) throw failure('E_CONCURRENT', '研究正在被外部修改，请稍后重新读取。');
      }
    });
  }

  /** Reads a commit, or else the working tree; false when HEAD moved meanwhile. */
  async #read(commit: Revision | null): Promise<boolean> {
    const { core, history } = this.#sources;
    const before = this.#last;
    const head = commit ?? (await core.git.revision());
    const context = await core.context(commit);
    if (before && before.context === context && before.head === head) return true;
    const entries = head ? await history.read(head) : new Map();
    const reading = { context, head, history: entries };
    const next = await takeSnapshot(reading, { ...this.#sources, before });
    const isCurrent = (await core.git.revision()) === head;
    if (isCurrent) this.#adopt(next);
    return isCurrent;
  }

  #adopt(next: Snapshot): void {
    const before = this.#last;
    this.#sources.onRead(next.context);
    this.#last = next;
    if (next.graph === before?.graph) return;
    for (const [handle, outline] of this.#outside) next.graph.add(handle, outline);
    if (before) this.#sources.derived.change(findChanges(before, next));
  }
}

function falseIfUncommitted(error: unknown): false {
  if (codeOf(error) === 'W_DIRTY_WORKTREE') return false;
  throw error;
}
