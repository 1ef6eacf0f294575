import type { Derived } from '#base/derived';
import type { HistoryEntry } from '#research/history';
import { sha256 } from '#system/digest';
import type { Point } from '#view/board';
import { type Outline, YarexGraph } from '#view/research-graph';
import type { Canvas, Context, Revision } from '#yarex4/types';
import { damage } from './damage.ts';
import { findDifferences } from './differences.ts';
import type { IndexedRecord } from './index-record.ts';
import { indexRecords } from './index-records.ts';
import type { Projector } from './projector.ts';
import { findCanvas, findPlacements } from './shared-canvas.ts';

/** What git and the working tree hold. */
export interface Reading {
  readonly context: Context;
  readonly head: Revision | null;
  readonly history: ReadonlyMap<string, HistoryEntry>;
}

/** The research as one refresh found it. */
export interface Snapshot extends Reading {
  readonly records: ReadonlyMap<string, IndexedRecord>;
  readonly outlines: ReadonlyMap<string, Outline>;
  readonly graph: YarexGraph;
  /** The canvas that the board shows, and where on it things stand. */
  readonly canvas: Canvas | null;
  readonly placements: ReadonlyMap<string, Point>;
  /** Changes with records, canvases and the manifest, not with conversations. */
  readonly signature: string;
}

interface Options {
  /** Whatever did not change since is taken over. */
  readonly before: Snapshot | null;
  readonly projector: Projector;
  readonly derived: Derived;
}

export async function takeSnapshot(
  reading: Reading,
  { before, projector, derived }: Options,
): Promise<Snapshot> {
  const { context, history } = reading;
  const errors = context.issues.filter(({ severity }) => severity === 'error');
  if (errors.length > 0) throw damage(errors);
  const changed = new Set([
    ...findDifferences(before?.context.records, context.records),
    ...findDifferences(before?.history, history),
  ]);
  if (before && changed.size === 0 && isArrangedAlike(before.context, context)) {
    return { ...before, ...reading };
  }
  const index = await indexRecords(changed, {
    records: context.records,
    history,
    before: before?.records,
    projector,
  });
  const { records, outlines } = takeOver(before, index);
  const canvas = findCanvas(context);
  return {
    ...reading,
    records,
    outlines,
    graph: new YarexGraph({ outlines, entities: records, derived }),
    canvas,
    placements: findPlacements(canvas, before?.placements),
    // The stamp names the commit and what was edited since: no other research has the same.
    signature: sha256(context.workStamp ?? reading.head ?? ''),
  };
}

function isArrangedAlike(before: Context, after: Context): boolean {
  const isSame = findDifferences(before.canvases, after.canvases).length === 0;
  return isSame && before.manifest === after.manifest;
}

/** What the last snapshot had, with these records in place of the old ones. */
function takeOver(
  before: Snapshot | null,
  index: ReadonlyMap<string, IndexedRecord | null>,
): { records: Map<string, IndexedRecord>; outlines: Map<string, Outline> } {
  const records = new Map(before?.records);
  const outlines = new Map(before?.outlines);
  for (const [id, record] of index) {
    for (const version of records.get(id)?.shown.keys() ?? []) outlines.delete(version);
    if (record) records.set(id, record);
    else records.delete(id);
    for (const [version, { outline }] of record?.shown ?? []) outlines.set(version, outline);
  }
  const isGrown = index.keys().some((id) => !before?.records.has(id));
  return { records: isGrown ? sortByKey(records) : records, outlines };
}

/** The same research has one order, however it came about; ids are ASCII. */
function sortByKey<Value>(map: ReadonlyMap<string, Value>): Map<string, Value> {
  return new Map([...map].sort(([a], [b]) => (a < b ? -1 : 1)));
}

/** The keys under which readers noted whatever differs between two snapshots. */
export function findChanges(before: Snapshot, after: Snapshot): string[] {
  const changed = findDifferences(before.records, after.records);
  const moved = findDifferences(before.placements, after.placements);
  return [...YarexGraph.changes(changed, [before.graph, after.graph]), ...moved];
}
