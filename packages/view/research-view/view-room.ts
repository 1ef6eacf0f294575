import { codeOf, failure } from '#base/failure';
import {
  type Cite,
  isProjected,
  type ProjectedBodyOf,
  type ProjectedRecord,
} from '#view/projected-record';
import type { Entity } from '#view/research-graph';
import type { ResearchSource } from '#view/research-source';
import type { Keep } from './keep.ts';

/** What the parts of the view work with. */
export interface ViewRoom {
  readonly source: ResearchSource;
  readonly keep: Keep;
}

/** Null for a version that cannot be had: its history may lie in a repository that is not here. */
export function findRecord({ source }: ViewRoom, id: string): ProjectedRecord | null {
  try {
    return source.record(id);
  } catch (error) {
    if (codeOf(error)) return null;
    throw error; // among others what `whenFetched` waits for
  }
}

export interface Past {
  readonly first: ProjectedRecord;
  readonly latest: ProjectedRecord;
  /** The handle of the latest version. */
  readonly record: string;
}

/** Null for a record that was never committed. */
export function readPast({ source }: ViewRoom, { versions }: Entity): Past | null {
  const [first] = versions;
  const record = versions.at(-1);
  if (!first || !record) return null;
  return { first: source.record(first), latest: source.record(record), record };
}

/** The version that an id stands for: of a record the newest one. */
export function versionOf({ source: { graph } }: ViewRoom, id: string): string {
  const entity = graph.entity(id);
  return (entity?.id === id && entity.versions.at(-1)) || id;
}

/** Fails when it is no such record. */
export function readOf<Type extends keyof ProjectedBodyOf>(
  { source }: ViewRoom,
  id: string,
  type: Type,
): ProjectedRecord<Type, ProjectedBodyOf[Type]> {
  const record = source.record(id);
  if (isProjected(record, type)) return record;
  throw failure('E_INPUT', `对象不存在：${id}`);
}

/** Null for any other record, and for one that cannot be had. */
export function findOf<Type extends keyof ProjectedBodyOf>(
  room: ViewRoom,
  id: string,
  type: Type,
): ProjectedRecord<Type, ProjectedBodyOf[Type]> | null {
  const record = findRecord(room, id);
  return record && isProjected(record, type) ? record : null;
}

/** The current versions of one type that cite any version of a record, at least once in this role. */
export function currentCiters(
  { source }: ViewRoom,
  id: string,
  { type, as }: { type: string; as?: string },
): readonly string[] {
  const { graph } = source;
  const root = graph.rootOf(id);
  const isMeant = ({ as: role, record }: Cite) =>
    role === as && record !== undefined && graph.rootOf(record) === root;
  return graph
    .citersOf(root, type)
    .filter((version) => graph.entity(version)?.current.includes(version))
    .filter((version) => !as || source.record(version).cites.some(isMeant));
}
