/*
 * Checks the conversion between authors of pages and actors of records in both directions, then
 * the attribution built on the first. Input may be null, a bare string or an object without
 * members, so many cases fix defaults. The two directions are no inverses: a program comes back as
 * an agent, and the identifier is lost on the way to an author.
 */
import { expect, test } from 'vitest';
import { actorFromLegacyAuthor, attribution, legacyAuthorFromActor } from './authors.ts';

// The kind is settled first and the default name follows from it: 'robot' is unknown, becomes
// human and so gets 'User'. Only an agent without a model gets 'unknown'. The activity is dropped,
// because the actor is built from chosen members.
test.each([
  [
    { kind: 'human', name: '林', identifier: 'lin' },
    { kind: 'human', name: '林', identifier: 'lin' },
  ],
  [
    { kind: 'agent', name: 'codex', for: '林', activity: 'a' },
    { kind: 'agent', name: 'codex', model: 'unknown', onBehalfOf: '林' },
  ],
  [
    { kind: 'program', model: 'm' },
    { kind: 'program', name: 'User', model: 'm' },
  ],
  [{ kind: 'robot' }, { kind: 'human', name: 'User' }],
  [null, { kind: 'human', name: 'User' }],
])('the author %j becomes the actor %j', (author, actor) => {
  expect(actorFromLegacyAuthor(author)).toEqual(actor);
});

test.each([[undefined], ['codex'], [{ kind: 'robot' }]])(
  'where agents speak, %j is one',
  (author) => {
    const agent = { kind: 'agent', name: 'Sylvent', model: 'unknown' };
    expect(actorFromLegacyAuthor(author, { defaultKind: 'agent' })).toEqual(agent);
  },
);

// A program without a model shows 'program' as its model, the one trace left of its kind.
test.each([
  [
    { kind: 'agent', name: 'codex', model: 'm', onBehalfOf: '林', identifier: 'i' },
    { kind: 'agent', name: 'codex', model: 'm', for: '林' },
  ],
  [
    { kind: 'program', name: 'import' },
    { kind: 'agent', name: 'import', model: 'program' },
  ],
  [{}, { kind: 'human', name: 'User' }],
  [undefined, { kind: 'human', name: 'User' }],
])('the actor %j is shown as the author %j', (actor, author) => {
  expect(legacyAuthorFromActor(actor)).toEqual(author);
});

test('a record names its author in that role', () => {
  const author = { kind: 'human', name: '林' } as const;
  expect(attribution(author)).toEqual({ ...author, role: 'author' });
});
