import { isObject } from '#base/is-object';
import type { Author } from '#view/projected-record';
import type { Actor, Attribution } from '#yarex4/types';

/** Who made a version, as its record keeps it. */
export function attribution(author: Author): Attribution {
  return { ...actorFromLegacyAuthor(author), role: 'author' };
}

/** The actor of the record format for an author of pages and conversations, however incomplete. */
export function actorFromLegacyAuthor(
  author: unknown,
  { defaultKind = 'human' }: { defaultKind?: 'human' | 'agent' } = {},
): Actor {
  const given = (isObject(author) ? author : {}) as Partial<Author & Actor>;
  const kind = kinds.find((known) => known === given.kind) ?? defaultKind;
  const model = given.model || (kind === 'agent' && 'unknown');
  const onBehalfOf = given.for || given.onBehalfOf;
  return {
    kind,
    name: given.name || (kind === 'agent' ? 'Sylvent' : 'User'),
    ...(model && { model }),
    ...(onBehalfOf && { onBehalfOf }),
    ...(given.identifier && { identifier: given.identifier }),
  };
}

const kinds = ['human', 'agent', 'program'] as const;

/** The way back; pages and conversations know no programs, which they show as agents. */
export function legacyAuthorFromActor(
  actor: unknown,
  { fallback = { kind: 'human', name: 'User' } }: { fallback?: Author } = {},
): Author {
  if (!isObject(actor)) return fallback;
  const { kind = fallback.kind, name, model, onBehalfOf } = actor as Partial<Actor>;
  const isProgram = kind === 'program';
  return {
    kind: isProgram ? 'agent' : kind,
    name: name || fallback.name,
    ...((model || isProgram) && { model: model || 'program' }),
    ...(onBehalfOf && { for: onBehalfOf }),
  };
}
