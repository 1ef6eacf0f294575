/*
 * Builds what a card shows beside the fields it shares with other nodes. viewCard takes one
 * projected record and picks a task, a source and a run from its record cites. Title, content and
 * importance come from the file as written, while the other body fields stay those of the record
 * passed in. viewSource and viewVersions look up further records through the room and give nothing
 * for those they can't find.
 */
import { filled } from '#base/filled';
import type { CardNode, CardVersion, NodeBase, SourceView } from '#view/board';
import { assertionRoles } from '#view/content';
import type { ProjectedCard, ProjectedRecord } from '#view/projected-record';
import type { Entity } from '#view/research-graph';
import { assessmentsOf } from './assessments.ts';
import { titleOf } from './description.ts';
import { experimentOutcome } from './experiments.ts';
import { isPaper } from './reading-copy.ts';
import { isRecordCite, type RecordCite, refViews } from './references.ts';
import { findOf, findRecord, type ViewRoom, versionOf } from './view-room.ts';

/**
 * Title and content stay in although NodeBase has them, since a card takes both from its own body.
 */
type Members = Omit<CardNode, Exclude<keyof NodeBase, 'title' | 'content'>>;

/** What only the node of a card has. */
export function viewCard(
  room: ViewRoom,
  { id, versions, removed }: Entity,
  { body, cites }: ProjectedRecord<'card', ProjectedCard>,
): Members {
  const { graph } = room.source;
  const cited = cites.filter(isRecordCite);
  const task = cited.find(({ as }) => as === 'experiment');
  const source = cited.find(({ as }) => as === 'source');
  // Evidence may be of other types too, so the graph has to confirm that the cited record is an
  // execution.
  const run = cited.find(
    ({ as, record }) => as === 'evidence' && graph.entity(record)?.type === 'execution',
  );
  // The root of the cited task, whereas executionId keeps the run's record just as it was cited.
  const experimentId = task && graph.rootOf(task.record);
  // What was written into the file shows before it is committed.
  const written = removed ? body : (findOf(room, id, 'card')?.body ?? body);
  const { role, category, tags, scope, chart, readingIndex, parent, status, next } = body;
  const { inferred, ranElsewhere } = body;
  return {
    kind: 'note',
    title: written.title,
    content: written.content,
    importance: written.importance ?? 3,
    ...filled({
      category,
      tags,
      scope,
      chart,
      readingIndex,
      role,
      parent,
      status,
      inferred,
      ranElsewhere,
      next,
      experimentId,
      executionId: run?.record,
      source: source && viewSource(room, source),
      refs: refViews(room, cites),
      unverified: assertionRoles.has(role) && !graph.grounded(versionOf(room, id)),
      assessments: assessmentsOf(room, id),
    }),
    history: viewVersions(room, versions.slice(0, -1)),
    ...filled({
      experimentOutcome:
        role === 'experiment' && experimentOutcome(room, { id, experimentId, ranElsewhere }),
    }),
  };
}

function viewSource(room: ViewRoom, { record, locator }: RecordCite): SourceView | null {
  const source = findRecord(room, record);
  if (!source) return null;
  const id = room.source.graph.rootOf(record);
  return { id, name: titleOf(source), pdf: isPaper(room, record), ...(locator && { locator }) };
}

function viewVersions(room: ViewRoom, versions: readonly string[]): readonly CardVersion[] {
  // Numbers are given before missing versions drop out: if the first of three is not found, the
  // others are still 2 and 3.
  return versions.flatMap((record, index) => {
    const past = findOf(room, record, 'card');
    if (!past) return [];
    const { title, content, chart, importance = 3 } = past.body;
    const shown = { title, content, ...filled({ chart }), importance };
    return { version: index + 1, record, ...shown, updatedAt: past.time };
  });
}
