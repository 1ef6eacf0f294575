import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { codeOf, failure } from '#base/failure';
import { createSerialQueue } from '#base/serial-queue';
import type { OfficeKind, ReadingCopy } from '#research/document-readers';

export interface ReadingTask {
  readonly kind: 'pdf' | OfficeKind;
  readonly bytes: Uint8Array;
}

export type Answer =
  { readonly copy: ReadingCopy } | { readonly code: string; readonly message: string };

/**
 * Reads documents one after another in a thread, which starts when it is needed. Whatever a
 * document does to the thread, only its own reading fails.
 */
export class ThreadedReader {
  readonly #queue = createSerialQueue();
  readonly #memoryLimit: number;
  #thread: Worker | null = null;
  #idle: NodeJS.Timeout | undefined;
  #stopping = new AbortController();

  constructor({ memoryLimit = 2 ** 31 }: { memoryLimit?: number } = {}) {
    this.#memoryLimit = memoryLimit;
  }

  read(task: ReadingTask, { signal }: { signal?: AbortSignal } = {}): Promise<ReadingCopy> {
    const signals = [this.#stopping.signal, ...(signal ? [signal] : [])];
    return this.#queue(() => this.#read(task, AbortSignal.any(signals)));
  }

  /** Ends the thread and all readings; a later one starts another. */
  async stop(): Promise<void> {
    this.#stopping.abort(failure('E_STOPPED', '论文解析已停止。'));
    this.#stopping = new AbortController();
    await this.#endThread();
  }

  async #read(task: ReadingTask, signal: AbortSignal): Promise<ReadingCopy> {
    signal.throwIfAborted();
    clearTimeout(this.#idle);
    this.#thread ??= this.#startThread();
    try {
      const answer = await ask(this.#thread, task, { signal, memoryLimit: this.#memoryLimit });
      if ('copy' in answer) return answer.copy;
      throw failure(answer.code, answer.message);
    } finally {
      this.#idle = setTimeout(() => this.#endThread(), 60_000).unref();
    }
  }

  #startThread(): Worker {
    const thread = new Worker(new URL('./reader-thread.ts', import.meta.url), {
      resourceLimits: { maxOldGenerationSizeMb: this.#memoryLimit / 2 ** 20 },
    });
    thread.unref();
    const forget = () => {
      if (this.#thread === thread) this.#thread = null;
    };
    thread.on('error', forget).on('exit', forget);
    return thread;
  }

  async #endThread(): Promise<void> {
    const thread = this.#thread;
    this.#thread = null;
    await thread?.terminate();
  }
}

const timeLimit = 10 * 60_000;

/** What the thread answers. It does not outlive a reading that is aborted or takes too much. */
async function ask(
  thread: Worker,
  task: ReadingTask,
  { signal, memoryLimit }: { signal: AbortSignal; memoryLimit: number },
): Promise<Answer> {
  const limits = new AbortController();
  const ended = AbortSignal.any([signal, limits.signal]);
  const deadline = Date.now() + timeLimit;
  const watch = setInterval(async () => {
    // The thread's own limit does not count what lies outside its heap, as unpacked files do.
    const heap = await thread.getHeapStatistics().catch(() => null); // the thread has just ended
    const memory = heap?.external_memory ?? 0;
    if (memory > memoryLimit || Date.now() > deadline) limits.abort(tooLarge());
  }, 1000).unref();
  try {
    thread.postMessage(task);
    const [answer] = await once(thread, 'message', { signal: ended });
    return answer;
  } catch (error) {
    await thread.terminate();
    if (ended.aborted) throw ended.reason;
    throw codeOf(error) === 'ERR_WORKER_OUT_OF_MEMORY' ? tooLarge(error) : error;
  } finally {
    clearInterval(watch);
  }
}

function tooLarge(cause?: unknown) {
  return failure('L_RESOURCE_LIMIT', '文档过大或已损坏，读取它超出了内存或时间上限。', { cause });
}
