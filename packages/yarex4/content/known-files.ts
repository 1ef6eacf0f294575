import type { BigIntStats } from 'node:fs';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { createLimitedQueue } from '#base/limited-queue';
import { LruMap } from '#base/lru-map';
import { remember } from '#base/remember';
import { Journal } from '#system/journal';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { readStats } from '#system/read-stats';
import {
  type Comparison,
  compareFile,
  identity,
  matches,
  pointerLimitBytes,
} from '#yarex4/file-identity';
import type { FileIdentity } from '#yarex4/types';

type KnownFile = readonly [stamp: string, identity: FileIdentity];

/** Knows what files hold: each is read once, and again only after somebody wrote to it. */
export class KnownFiles {
  readonly #identities = new LruMap<string, Promise<FileIdentity>>(100_000);
  /** Data sets take minutes to read, so large files stay known from one opening to the next. */
  readonly #journal: Journal<KnownFile>;
  #earlier: Promise<ReadonlyMap<string, FileIdentity>> | undefined;
  /** Few at a time: whoever only asks whether a file is there need not wait for all of them. */
  readonly #inTurn = createLimitedQueue(8);

  constructor(directory: string) {
    this.#journal = new Journal(join(directory, '.sylvent/state/files.jsonl'));
  }

  async identity(file: string): Promise<FileIdentity> {
    const stats = await readStats(file, { bigint: true });
    if (!stats.isFile()) throw failure('E_PATH', `不是普通文件：${file}`);
    return this.#read(file, stats);
  }

  /** Says the same as `compareFile`. */
  async compare(file: string, wanted: FileIdentity): Promise<Comparison | 'missing'> {
    const stats = await readStats(file, { bigint: true }).catch(nothingIfMissing);
    if (!stats?.isFile()) return 'missing';
    const isAsLong = stats.size === BigInt(wanted.size);
    if (isAsLong && matches(await this.#read(file, stats), wanted)) return 'same';
    return stats.size > pointerLimitBytes ? 'different' : compareFile(file, wanted);
  }

  /** The time of the last change of status tells even a write of equal length that kept the date. */
  #read(file: string, { dev, ino, size, mtimeNs, ctimeNs, ctimeMs }: BigIntStats) {
    const isSettled = Date.now() - Number(ctimeMs) > clockStepMs;
    const identify = () => this.#inTurn(() => identity(file));
    if (!isSettled) return identify(); // the next write may bear the same time
    const stamp = `${dev}:${ino}:${size}:${mtimeNs}:${ctimeNs}`;
    return remember(this.#identities, stamp, () =>
      size < largeFileBytes ? identify() : this.#readLarge(stamp, identify),
    );
  }

  async #readLarge(stamp: string, identify: () => Promise<FileIdentity>): Promise<FileIdentity> {
    this.#earlier ??= this.#readJournal();
    const known = (await this.#earlier).get(stamp);
    if (known) return known;
    const found = await identify();
    await this.#journal.append([[stamp, found]]).catch(() => {}); // then it is read again
    return found;
  }

  async #readJournal(): Promise<ReadonlyMap<string, FileIdentity>> {
    const files = await this.#journal.read().catch(() => []);
    if (files.length <= journalLimit) return new Map(files);
    const newest = files.slice(-journalLimit / 2);
    await this.#journal.replace(newest).catch(() => {});
    return new Map(newest);
  }
}

const largeFileBytes = 16 * 1024 * 1024;
const journalLimit = 20_000;

/** How far apart two writes may be that a file system dates alike. */
const clockStepMs = 10;
