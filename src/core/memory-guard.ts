/*
 * Watches the memory of a run and decides when it has to end. `create` measures what is available
 * at the start and fixes a safety line from it; an estimate can pull the limit below that line.
 * Each `observe` records peaks, compares the usage with the limit and now and then looks at the
 * whole computer. The first verdict is final, and `report` sums everything up. The guard ends no
 * process itself: its caller acts on the verdict.
 */
import { totalmem } from 'node:os';
import { availableMemory, GiB, safetyShare, toGb } from './available-memory.ts';
import type { ProcessUsage } from './process-tree.ts';

/** Why a run has to end. */
export interface GuardVerdict {
  readonly reason: string;
  readonly memoryGb: number;
  readonly limitGb: number;
  readonly at: string;
}

export interface MemoryGuardReport {
  readonly peakMemoryGb: number;
  readonly peakCpuCores: number;
  /**
   * The time of the memory peak, not of the CPU peak; absent until some memory has been seen.
   */
  readonly peakAt?: string;
  readonly availableAtStartGb: number;
  readonly safetyLineGb: number;
  readonly limitGb: number;
  readonly exceeded?: GuardVerdict;
}

export interface MemoryGuardOptions {
  readonly environment?: Readonly<Record<string, string | undefined>>;
  /** What the run is expected to need on this computer. */
  readonly estimateGb?: number | null;
  /** Milliseconds between two looks at the memory of the whole computer. */
  readonly pressureEvery?: number;
  readonly now?: () => number;
}

const estimateFactor = 3;
/**
 * At least 1 GiB, and 5% of the installed memory where that is more: 3.2 GiB of 64. Worked out
 * once, when the module loads.
 */
const reserve = Math.max(GiB, totalmem() * 0.05);

/** Keeps a run from taking the memory that the rest of the computer lives on. */
export class MemoryGuard {
  /** Bytes. */
  readonly availableAtStart: number;
  /**
   * Set once by `observe` and not cleared by the guard.
   */
  exceeded: GuardVerdict | null = null;
  readonly #environment: MemoryGuardOptions['environment'];
  readonly #pressureEvery: number;
  readonly #now: () => number;
  readonly #safetyLine: number;
  #estimateGb: number | null = null;
  #peak = { memoryBytes: 0, cpuCores: 0, at: '' };
  /**
   * Makes the first look due whatever the clock says, even at zero.
   */
  #lookedAt = Number.NEGATIVE_INFINITY;

  /**
   * Measuring is asynchronous and a constructor cannot wait, so this is the way to get a guard.
   */
  static async create(options: MemoryGuardOptions = {}): Promise<MemoryGuard> {
    return new MemoryGuard(await availableMemory(options.environment), options);
  }

  private constructor(
    availableAtStart: number,
    { environment, estimateGb, pressureEvery = 5000, now = Date.now }: MemoryGuardOptions,
  ) {
    this.availableAtStart = availableAtStart;
    this.#safetyLine = availableAtStart * safetyShare;
    this.#environment = environment;
    this.#pressureEvery = pressureEvery;
    this.#now = now;
    this.setEstimate(estimateGb);
  }

  /**
   * Null, zero, negative and non-finite values are ignored and keep the earlier estimate. A new
   * one takes effect at once, because the limit is worked out anew at each use.
   */
  setEstimate(memoryGb: number | null | undefined): void {
    if (memoryGb && memoryGb > 0 && Number.isFinite(memoryGb)) this.#estimateGb = memoryGb;
  }

  /** Bytes; an estimate can only lower it. */
  get limit(): number {
    if (this.#estimateGb === null) return this.#safetyLine;
    // An estimate of 2 allows 2 × 3 + 1 = 7 GiB, unless the safety line is lower.
    return Math.min(this.#safetyLine, (this.#estimateGb * estimateFactor + 1) * GiB);
  }

  describeLimit(): string {
    const [start, line] = [toGb(this.availableAtStart), toGb(this.#safetyLine)];
    const safety = `安全线 ${line} GB（启动时本机可用 ${start} GB 的八成）`;
    if (this.#estimateGb === null) return safety;
    const estimate = `预估 ${this.#estimateGb} GB`;
    // `Math.min` returns the line itself when it is the lower one, so comparing for equality is
    // exact here.
    if (this.limit === this.#safetyLine) return `${safety}；${estimate}`;
    const rule = `${estimate} 的 ${estimateFactor} 倍加 1 GB 给 Agent 自身`;
    return `上限 ${toGb(this.limit)} GB（${rule}；${safety}）`;
  }

  /** Takes what the run's processes use together; returns why the run has to end, if it has to. */
  async observe(usage: ProcessUsage): Promise<GuardVerdict | null> {
    // Returning here also freezes the peaks at the moment of the verdict.
    if (this.exceeded) return this.exceeded;
    this.#notePeak(usage);
    const memoryGb = toGb(usage.memoryBytes, { digits: 2 });
    const reason = await this.#findReason(usage.memoryBytes, `${memoryGb} GB`);
    if (reason) {
      const at = new Date(this.#now()).toISOString();
      // Another call may have reached a verdict while this one waited for the memory reading; the
      // earlier one stands.
      this.exceeded ??= { reason, memoryGb, limitGb: toGb(this.limit), at };
    }
    return this.exceeded;
  }

  report(): MemoryGuardReport {
    const { memoryBytes, cpuCores, at } = this.#peak;
    return {
      peakMemoryGb: toGb(memoryBytes, { digits: 2 }),
      peakCpuCores: cpuCores,
      ...(at && { peakAt: at }),
      availableAtStartGb: toGb(this.availableAtStart),
      safetyLineGb: toGb(this.#safetyLine),
      limitGb: toGb(this.limit),
      ...(this.exceeded && { exceeded: this.exceeded }),
    };
  }

  #notePeak({ memoryBytes, cpuPercent }: ProcessUsage): void {
    const peak = this.#peak;
    // A hundred percent is one core, so 250.4 becomes 2.5. CPU and memory peaks may stem from
    // different moments.
    peak.cpuCores = Math.max(peak.cpuCores, Math.round(cpuPercent) / 100);
    // An equal value does not move the time, which stays that of the first peak.
    if (memoryBytes <= peak.memoryBytes) return;
    peak.memoryBytes = memoryBytes;
    peak.at = new Date(this.#now()).toISOString();
  }

  async #findReason(memoryBytes: number, size: string): Promise<string | null> {
    if (memoryBytes > this.limit) {
      return `实验进程树内存达到 ${size}，超过${this.describeLimit()}，宿主结束了整个进程组。`;
    }
    // macOS packs memory that is no longer in use: the run then seems to take little of it
    const now = this.#now();
    // Leaving here does not count as a look, so a run that grows past 1 GiB is not held up by its
    // small days.
    if (memoryBytes < GiB || now - this.#lookedAt < this.#pressureEvery) return null;
    // Noted before the wait, so that a call overlapping this one does not measure as well.
    this.#lookedAt = now;
    const available = await availableMemory(this.#environment);
    if (available >= reserve) return null;
    return `本机可用内存降到 ${toGb(available)} GB，低于保留的 ${toGb(reserve)} GB，此时实验进程树占 ${size}，宿主结束了整个进程组。`;
  }
}
