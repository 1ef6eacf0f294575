/*
 * Reduces a projected record to the facts the graph needs for citations, staleness and grounding,
 * so that it need not hold whole bodies.
 */
import { isType } from '#yarex4/types';
import { isProjected, type ProjectedRecord } from './projected-record.ts';
import type { Outline } from './research-graph.ts';

/** What the graph keeps of a version. */
export function outlineOf(record: ProjectedRecord): Outline {
  // Cites of a file have no `record` and drop out, so `bases` lists records only.
  const cites = record.cites.flatMap(({ record, as }) => (record ? { record, as } : []));
  return {
    type: record.type,
    cites: cites.map(({ record }) => record),
    bases: cites.flatMap(({ record, as }) => (basisRoles.has(as) ? record : [])),
    ...ownFacts(record),
  };
}

const basisRoles = new Set(['source', 'evidence', 'basis']);

function ownFacts(record: ProjectedRecord): Partial<Outline> {
  if (isProjected(record, 'assessment')) return { subject: record.body.subject };
  if (isProjected(record, 'execution-start') || isProjected(record, 'execution-end')) {
    const { start, task, state } = record.body;
    return { start, task, state };
  }
  // Asks the stored record, since a projected material has its `origin` flattened to text without
  // a `kind`.
  if (!isType(record.native, 'material')) return {};
  const { derivation, content, directory, origin } = record.native.body;
  return {
    derived: derivation !== undefined,
    unfetched: !content && !directory,
    said: origin?.kind === 'user-statement',
  };
}
