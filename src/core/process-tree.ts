import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf, messageOf } from '#base/failure';
import type { ReadingAge } from '#base/share-readings';
import { isAlive } from '#system/process-identity';
import { findAlive } from './process-tree/find-alive.ts';
import { type ProcessRow, type ProcessTable, processTable } from './process-tree/process-table.ts';

export { type ProcessRow, type ProcessTable, processTable };

/** What is kept of a run's processes for the time after it. */
export interface ProcessReceipt {
  readonly observed: readonly Pick<ProcessRow, 'pid' | 'parentId' | 'groupId' | 'identity'>[];
  readonly error?: string;
}

export interface DrainReceipt extends ProcessReceipt {
  /** Who was still there and asked to end. */
  readonly stopped: readonly number[];
  readonly survivors: readonly number[];
}

export interface ProcessUsage {
  readonly memoryBytes: number;
  /** 100 for each processor that is fully used. */
  readonly cpuPercent: number;
}

const keptMembers = 1000;

/**
 * A process and all that descends from it, also what moved to another group or lost its parent.
 * There is none on Windows.
 */
export class ProcessTree {
  readonly pid: number;
  /** As last seen, in the order of their discovery; of very many the first that died are gone. */
  readonly members = new Map<number, ProcessRow>();
  /** How many were ever seen. */
  observed = 0;
  /** The last failure. */
  error: string | null = null;
  readonly #createdAt = Date.now();
  #table: ProcessTable = new Map();
  #alive: ReadonlySet<number>;
  #groups: ReadonlySet<number>;

  /** To be called right after the start of the process. */
  constructor(pid: number) {
    this.pid = pid;
    this.#alive = new Set([pid]);
    this.#groups = new Set([pid]);
  }

  /** Who is alive. Where that cannot be read, `error` says so, and it is who may still be. */
  async refresh(age?: ReadingAge): Promise<ReadonlySet<number>> {
    return this.#look(age).catch(() => new Set([...this.#alive].filter(isAlive)));
  }

  /** Returns whom it reached. */
  async signal(name: NodeJS.Signals): Promise<number[]> {
    const alive = await this.#look().catch(() => new Set()); // the numbers may be others' by now
    const newestFirst = [...this.members.keys()].filter((pid) => alive.has(pid)).reverse();
    return newestFirst.filter((pid) => this.#send(name, pid));
  }

  usage(alive: ReadonlySet<number>): ProcessUsage {
    const rows = [...alive].flatMap((pid) => this.#table.get(pid) ?? []);
    return {
      memoryBytes: rows.reduce((sum, row) => sum + row.memoryBytes, 0),
      cpuPercent: rows.reduce((sum, row) => sum + row.cpuPercent, 0),
    };
  }

  receipt(): ProcessReceipt {
    const observed = Array.from(this.members.values(), ({ pid, parentId, groupId, identity }) => ({
      pid,
      parentId,
      groupId,
      identity,
    }));
    return { observed, ...(this.error && { error: this.error }) };
  }

  /** Ends whoever is left: asks first, and insists after a second. */
  async drain(): Promise<DrainReceipt> {
    const stopped = await this.signal('SIGTERM');
    const age = { maxAgeMs: 50 }; // the table that the signal was sent by may show nobody
    let survivors = await this.refresh(age);
    for (let check = 1; check <= 20 && survivors.size > 0; check++) {
      if (check > 10) await this.signal('SIGKILL'); // each time: they start others to the last
      await sleep(100);
      survivors = await this.refresh(age);
    }
    return { ...this.receipt(), stopped, survivors: [...survivors] };
  }

  async #look(age?: ReadingAge): Promise<ReadonlySet<number>> {
    const table = await processTable(age).catch((error) => {
      this.error = `无法读取子进程树：${messageOf(error)}`;
      throw error;
    });
    if (table !== this.#table) this.#take(table);
    return this.#alive;
  }

  #take(table: ProcessTable): void {
    const { pid, members } = this;
    const { alive, newcomers } = findAlive(table, {
      pid,
      members,
      createdAt: this.#createdAt,
      groups: this.#groups,
      table: this.#table,
    });
    this.observed += newcomers.length;
    for (const row of alive) members.set(row.pid, row);
    const groups = Array.from(alive, (row) => row.groupId);
    this.#groups = new Set(groups.filter((id) => members.has(id)));
    this.#alive = new Set(Array.from(alive, (row) => row.pid));
    this.#table = table;
    this.#forgetDead();
  }

  /** A long experiment starts hundreds of thousands, and the receipt is written with each new one. */
  #forgetDead(): void {
    for (const pid of this.members.keys()) {
      if (this.members.size <= keptMembers) return;
      if (!this.#alive.has(pid)) this.members.delete(pid);
    }
  }

  #send(name: NodeJS.Signals, pid: number): boolean {
    try {
      return process.kill(pid, name);
    } catch (error) {
      if (codeOf(error) !== 'ESRCH') this.error = `停止子进程 ${pid} 失败：${messageOf(error)}`;
      return false;
    }
  }
}
