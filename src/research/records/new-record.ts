/*
 * Builds a record in memory with a fresh random id, no references unless some are given, and a
 * body it does not check.
 */
import { randomUUID } from 'node:crypto';
import type { JsonObject, Reference, YarexRecord } from '#yarex4/types';

/** A record that nobody has saved yet. */
export function newRecord<Type extends string>(
  type: Type,
  { refs = [], body }: { refs?: readonly Reference[]; body: object },
): YarexRecord<Type> {
  return { format: 'yarex.record/4.1', id: randomUUID(), type, refs, body: body as JsonObject };
}
