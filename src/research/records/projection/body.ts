/*
 * Turns the stored body of a record into the one readers get, with a projection picked by the
 * record's type. Keys in a body are resolved through one `Cited`, built from the record's own
 * references. Materials branch off first; for the rest, links in the prose are rewritten before
 * the type's projection sees the body.
 */
import type { ProjectedRelation } from '#view/projected-record';
import { isType, type JsonObject, type RelationBody, type YarexRecord } from '#yarex4/types';
import { projectCard } from './card.ts';
import { nameOf } from './cite.ts';
import { Cited } from './cited.ts';
import { projectExecution } from './execution.ts';
import { projectMaterial } from './material.ts';
import { projectTask } from './task.ts';

/** The body as readers see it: with records and files where the stored one has keys. */
export function projectBody(stored: YarexRecord): object {
  const cited = new Cited(stored.refs);
  // Has to come before `showLinks`: here `content` is the key of a file, not prose.
  if (isType(stored, 'material')) return projectMaterial(stored.body, cited);
  const record = { ...stored, body: showLinks(stored.body, cited) };
  if (isType(record, 'card')) return projectCard(record);
  if (isType(record, 'relation')) return projectRelation(record.body, cited);
  if (isType(record, 'task')) return projectTask(record.body);
  if (isType(record, 'execution')) return projectExecution(record, cited);
  if (!isType(record, 'assessment')) return record.body;
  return { ...record.body, subject: cited.record(record.body.subject)?.id };
}

function showLinks(body: JsonObject, cited: Cited): JsonObject {
  const texts = ['content', 'brief', 'reasoning'].map((field) => [field, body[field]] as const);
  const shown = texts.flatMap(([field, text]) =>
    typeof text === 'string' ? [[field, showLinksIn(text, cited)]] : [],
  );
  return { ...body, ...Object.fromEntries(shown) };
}

function showLinksIn(text: string, cited: Cited): string {
  // With a record cited under `why`, `yarex:ref/why` becomes `qel:` and its handle; a key that is
  // unknown or names a file leaves the link as it was.
  return text.replace(/yarex:ref\/([a-z][a-z0-9-]*)/g, (link, key: string) => {
    const record = cited.record(key);
    return record ? `qel:${nameOf(record)}` : link;
  });
}

/**
 * A stored `meaning` replaces the empty default, and an end that names no cited record becomes an
 * empty string.
 */
function projectRelation({ kind, ...body }: RelationBody, cited: Cited): ProjectedRelation {
  return {
    meaning: '',
    ...body,
    type: kind,
    from: cited.record(body.from)?.id ?? '',
    to: cited.record(body.to)?.id ?? '',
  };
}
