/*
 * Turns batches of blob changes into what a reader sees: a summary with counts and items, or a
 * field-by-field comparison of one record. Both ways go through readChange, which resolves the two
 * blobs of a change to records and drops the change when a side is unavailable or nothing differs.
 * The records must therefore be loaded beforehand for both sides of each change passed in.
 */
import { isDeepStrictEqual } from 'node:util';
import { cutText } from '#base/cut-text';
import { isText } from '#core/record-values';
import { type ActivityActor, readActor } from '#research/records/activity-message';
import { extensionOf } from '#research/records/projection/extension';
import type { YarexRecord } from '#yarex4/types';
import type { Batch, BatchChange } from './batches.ts';

type ChangeKind = 'add' | 'edit' | 'remove';

export interface ActivityItem {
  readonly key: string;
  readonly id: string;
  /** The type of the record, except that a task is an `experiment`. */
  readonly kind: string;
  readonly title: string;
  readonly role?: unknown;
  readonly category?: unknown;
  readonly chart: boolean;
  readonly change: ChangeKind;
}

export interface BatchView extends Pick<Batch, 'id' | 'time'> {
  readonly actor: ActivityActor;
  readonly counts: Readonly<Record<ChangeKind, number>>;
  readonly total: number;
  readonly items: readonly ActivityItem[];
}

export interface FieldDifference {
  readonly field: string;
  readonly before: string | null;
  readonly after: string | null;
}

/** Records by the git id of their file; one that is of no interest here is missing. */
export type Records = ReadonlyMap<string, YarexRecord>;

/** With at most `limit` items; null when nothing that people see has changed. */
export function describeBatch(
  batch: Batch,
  { records, limit }: { records: Records; limit: number },
): BatchView | null {
  const changes = batch.changes.flatMap((change) => readChange(change, records) ?? []);
  // Changes are dropped before this point, so a batch whose changes are all unreadable or without
  // effect gives null, and the caller leaves it out of the page.
  const [first] = changes;
  if (!first) return null;
  const items = changes.map(describeChange);
  const kinds = Map.groupBy(items, ({ change }) => change);
  const count = (kind: ChangeKind) => kinds.get(kind)?.length ?? 0;
  // One item of each kind present; groupBy makes no empty groups, so the first element exists.
  const examples = Array.from(kinds.values(), ([example]) => example as ActivityItem);
  // Counts and total cover all items, even when the list is cut. The examples go first so that a
  // cut list still shows each kind: five edits and then a removal, at a limit of 3, give edit 1,
  // the removal, edit 2. The Set keeps an example from appearing twice. An actor that was not
  // recorded is looked up in the first readable change before the git author is used.
  return {
    id: batch.id,
    time: batch.time,
    actor: batch.isRecorded ? batch.actor : (readAuthor(first) ?? batch.actor),
    counts: { add: count('add'), edit: count('edit'), remove: count('remove') },
    total: items.length,
    items: items.length > limit ? [...new Set([...examples, ...items])].slice(0, limit) : items,
  };
}

/** What a change did to each field, the most telling ones first. */
export function compareFields(change: BatchChange, records: Records): FieldDifference[] | null {
  const read = readChange(change, records);
  if (!read) return null;
  // A missing side becomes an empty object, so an added record with the title `A` yields `title`
  // with null before and `A` after.
  const [before, after] = [fieldsOf(read.before), fieldsOf(read.after)];
  const names = ['title', 'name', 'content', 'brief', ...Object.keys({ ...before, ...after })];
  // The Set keeps first positions, so the four leading names stay in front. The second filter
  // hides a field that is empty on both sides, such as one going from absent to `[]`.
  return [...new Set(names)]
    .filter((name) => !isDeepStrictEqual(before[name], after[name]))
    .filter((name) => !isNothing(before[name]) || !isNothing(after[name]))
    .map((field) => ({ field, before: show(before[field]), after: show(after[field]) }));
}

interface ReadChange {
  readonly key: string;
  readonly before: YarexRecord | null;
  readonly after: YarexRecord | null;
}

/** Null when a side cannot be shown, or when both say the same. */
function readChange({ key, ...blobs }: BatchChange, records: Records): ReadChange | null {
  // Null means that the record had no file on this side; undefined means that it had one which the
  // map does not hold.
  const before = blobs.before ? records.get(blobs.before) : null;
  const after = blobs.after ? records.get(blobs.after) : null;
  if (before === undefined || after === undefined) return null;
  const same = before && after && isDeepStrictEqual(fieldsOf(before), fieldsOf(after));
  return same ? null : { key, before, after };
}

function fieldsOf(record: YarexRecord | null): Record<string, unknown> {
  // The refs sit outside the body, so they are added as a field; otherwise a change to them alone
  // would count as no change.
  return record ? { ...record.body, references: record.refs } : {};
}

function describeChange({ key, before, after }: ReadChange): ActivityItem {
  // One side is present, because findBatches drops changes whose sides are equal, two nulls
  // included. A removed record is described by its last state.
  const { id, type, body } = (after ?? before) as YarexRecord;
  const card = extensionOf(body, 'sylvent.card');
  const titles = [body.title, body.name, body.label, body.meaning, body.summary];
  return {
    key,
    id,
    kind: type === 'task' ? 'experiment' : type,
    title: cutText(titles.find((title) => isText(title)) ?? '', 500),
    role: body.role,
    category: card.category ?? body.category,
    chart: Boolean(card.chart ?? body.chart),
    change: before && after ? 'edit' : after ? 'add' : 'remove',
  };
}

/** Whom the record itself names: commits of earlier releases say nothing. */
function readAuthor({ before, after }: ReadChange): ActivityActor | null {
  // An edit is credited to the recorder of the new state, a first version to its author.
  const role = before ? 'recorder' : 'author';
  return readActor(after?.attribution?.find((entry) => entry.role === role));
}

/**
 * False, zero and the empty string count as values; only absence, null and an empty list do not.
 */
function isNothing(value: unknown): boolean {
  return value === undefined || value === null || (Array.isArray(value) && value.length === 0);
}

function show(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
  // Comparing with the uncut text tells whether anything was lost, and only then is the ellipsis
  // added.
  const shown = cutText(text, 16_000);
  return shown === text ? text : `${shown}…`;
}
