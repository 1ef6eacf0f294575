import type { ProjectedRecord } from '#view/projected-record';
import type { JsonObject, Revision, YarexRecord } from '#yarex4/types';
import { projectAuthor } from './projection/author.ts';
import { projectBody } from './projection/body.ts';
import { parentRel, projectCite } from './projection/cite.ts';

export { parentRel };

/** A stored version in the shape that pages, agents and the other services read. */
export function projectRecord(
  record: YarexRecord,
  { revision, time, user }: { revision: Revision | null; time: string; user: string },
): ProjectedRecord {
  return {
    type: typeOf(record),
    author: projectAuthor(record.attribution?.at(-1), user),
    time,
    body: projectBody(record) as JsonObject,
    cites: record.refs.filter(({ rel }) => rel !== parentRel).map(projectCite),
    native: record,
    revision,
  };
}

/** An execution is one thing while it runs, and another once it is over and can be relied on. */
function typeOf({ type, body }: YarexRecord): string {
  if (type !== 'execution') return type;
  return body.state === 'running' ? 'execution-start' : 'execution-end';
}
