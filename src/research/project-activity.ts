/*
 * Serves the change history of a research from its git commits at three depths: a page of batches,
 * one whole batch, or the field differences of one item. A read first settles on a head commit,
 * then takes the batches of that head from a small cache or builds them, and only then loads the
 * record blobs it needs. Passing the head of the first page along with later reads keeps offsets
 * and ids pointing into the same list while new commits arrive.
 */
import { isObject } from '#base/is-object';
import { LruMap } from '#base/lru-map';
import { isRecordFormat } from '#yarex4/format';
import { hashOf } from '#yarex4/revision-hash';
import type { YarexRecord } from '#yarex4/types';
import { readRecords } from './history/read-records.ts';
import { indexedTypes } from './history.ts';
import { type Batch, type BatchChange, findBatches } from './project-activity/batches.ts';
import {
  type BatchView,
  compareFields,
  describeBatch,
  type FieldDifference,
  type Records,
} from './project-activity/describe.ts';
import type { YarexResearch } from './yarex-research.ts';

export interface ActivityQuery {
  /** The commit that an earlier page showed; the newest one when absent. */
  readonly head?: string;
  readonly batch?: string;
  readonly item?: string;
  readonly offset?: number;
}

export interface ActivityPage {
  readonly head: string | null;
  readonly batches: readonly BatchView[];
  /** The offset of the following page. */
  readonly next: number | null;
}

const pageSize = 10;

/** Who changed what in a research, as its git history tells. */
export class ProjectActivity {
  readonly #research: Pick<YarexResearch, 'core' | 'history'>;
  /**
   * Keyed by head hash. The commits behind a hash cannot change, so an entry never goes stale;
   * records are not kept here and are read again for each request.
   */
  readonly #batches = new LruMap<string, readonly Batch[]>(4);

  constructor(research: Pick<YarexResearch, 'core' | 'history'>) {
    this.#research = research;
  }

  /** A page, all of one batch, or the fields of one item; null for what is not there. */
  async read({
    head: wanted,
    batch: id,
    item: key,
    offset = 0,
  }: ActivityQuery = {}): Promise<
    ActivityPage | { batch: BatchView } | { fields: FieldDifference[] } | null
  > {
    const head = await this.#findHead(wanted);
    if (head === undefined) return null;
    const batches = head ? this.#findBatches(head) : [];
    // Without commits the head is null and the list empty, which still gives a page: no batches
    // and a `next` of null.
    if (!id) return { head, ...(await this.#readPage(batches, offset)) };
    const batch = batches.find((found) => found.id === id);
    if (!batch) return null;
    if (key) {
      const change = batch.changes.find((found) => found.key === key);
      const fields = change && compareFields(change, await this.#readRecords([change]));
      return fields ? { fields } : null;
    }
    const records = await this.#readRecords(batch.changes);
    const view = describeBatch(batch, { records, limit: Number.POSITIVE_INFINITY });
    return view && { batch: view };
  }

  /** Null in a repository without commits, undefined for what is no commit of this branch. */
  async #findHead(wanted: string | undefined): Promise<string | null | undefined> {
    const { core, history } = this.#research;
    const tip = await core.git.revision();
    if (!tip) return wanted ? undefined : null;
    // The tip has to be read first: `has` below and `commitsTo` in #findBatches answer without
    // waiting, so they can tell only of what the history holds by then.
    await history.read(tip);
    const head = wanted ?? hashOf(tip);
    return history.has(head) ? head : undefined;
  }

  #findBatches(head: string): readonly Batch[] {
    const batches = this.#batches.get(head) ?? findBatches(this.#research.history.commitsTo(head));
    this.#batches.set(head, batches);
    return batches;
  }

  async #readPage(
    batches: readonly Batch[],
    offset: number,
  ): Promise<Pick<ActivityPage, 'batches' | 'next'>> {
    const views: BatchView[] = [];
    let next = offset;
    // Describing can drop batches, so one slice may not fill the page. If 3 of the first 10 are
    // dropped, 7 views remain and the next round takes 3 more. `next` counts batches looked at,
    // not views, so it then stands at 13 and the following page repeats nothing.
    while (views.length < pageSize && next < batches.length) {
      const taken = batches.slice(next, next + pageSize - views.length);
      next += taken.length;
      const records = await this.#readRecords(taken.flatMap(({ changes }) => changes));
      views.push(...taken.flatMap((batch) => describeBatch(batch, { records, limit: 3 }) ?? []));
    }
    return { batches: views, next: next < batches.length ? next : null };
  }

  async #readRecords(changes: readonly BatchChange[]): Promise<Records> {
    const blobs = changes.flatMap(({ before, after }) => [before, after]);
    const present = blobs.filter((blob) => blob !== null);
    const records = await readRecords(this.#research.core, present);
    // A blob filtered out here is absent from the map, which readChange tells apart from a side
    // that had no file.
    return new Map(records.entries().filter(([, record]) => isShown(record)));
  }
}

function isShown({ format, type, body }: YarexRecord): boolean {
  return isRecordFormat(format) && indexedTypes.has(type) && isObject(body);
}
