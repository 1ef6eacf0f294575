import type { Author } from '#view/projected-record';
import type { Actor } from '#yarex4/types';

/** Who made a version; `user` is whoever works at this computer. */
export function projectAuthor(actor: Actor | undefined, user: string): Author {
  if (!actor) return { kind: 'human', name: user };
  const { kind, name, identifier, model = 'unknown', onBehalfOf = user } = actor;
  const who = { name, ...(identifier && { identifier }) };
  return kind === 'human' ? { kind, ...who } : { kind: 'agent', ...who, model, for: onBehalfOf };
}
