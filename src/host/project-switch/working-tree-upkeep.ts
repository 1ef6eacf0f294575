import { createSerialQueue } from '#base/serial-queue';
import { untilAborted } from '#base/until-aborted';
import type { ProjectSpace } from '#host/services';
import { syncProjectWorkingTree } from '#research/working-tree';

type Place = Pick<ProjectSpace, 'research' | 'workspaceFiles'>;

const day = 24 * 60 * 60 * 1000;

/** Keeps the folder of an open project in order, a little behind what happens in the project. */
export class WorkingTreeUpkeep {
  readonly #place: Place;
  readonly #enqueue = createSerialQueue();
  #next: Promise<void> | null = null;
  #isStopped = false;
  #packing: Promise<unknown> = Promise.resolve();
  #packedAt = 0;

  constructor(place: Place) {
    this.#place = place;
  }

  /** Once more after the one that runs now; all who ask meanwhile share it. It never fails. */
  queue(): Promise<void> {
    this.#next ??= this.#enqueue(async () => {
      this.#next = null;
      if (!this.#isStopped) await this.#run().catch(() => {}); // the next one does it all again
    });
    return this.#next;
  }

  /** Returns once it writes no more. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    await this.#enqueue(async () => {});
    // Git needs nobody to go on with it; mostly it has found nothing to do long ago
    await untilAborted(this.#packing, AbortSignal.timeout(1000)).catch(() => {});
  }

  async #run(): Promise<void> {
    const { research, workspaceFiles } = this.#place;
    const { wroteFiles, cleanedFiles } = await syncProjectWorkingTree({ research });
    if (workspaceFiles && wroteFiles + cleanedFiles > 0) workspaceFiles.revision++;
    if (Date.now() - this.#packedAt > day) this.#packObjects();
  }

  /** Git does so by itself after a `git commit`, but ours are put together from smaller steps. */
  #packObjects(): void {
    this.#packedAt = Date.now();
    const { git } = this.#place.research.core;
    this.#packing = git.run(['gc', '--auto', '--quiet'], { timeout: 0 }).catch(() => {});
  }
}
