/*
 * Sends authors through the commit trailer and back: activityMessage writes the actor as base64url
 * JSON after the text, and readActivity has to return the same actor, or null for a value it
 * cannot use. The other cases fix the limits on names and titles, and the group id that
 * activityAuthor keeps in a scope object for later calls.
 */
import { expect, test } from 'vitest';
import { activityAuthor, activityMessage, readActivity } from './activity-message.ts';

const human = { kind: 'human', name: '林' } as const;
const agent = { kind: 'agent', name: 'codex', model: 'm', for: '林' } as const;

// The long name is 199 characters plus an emoji of two UTF-16 units, 201 in all against a limit of
// 200. Cutting at 200 would leave half a surrogate pair, so the whole emoji goes and 199 remain. A
// group that is no UUID is dropped without losing the actor.
test.each([
  ['a person', human, { actor: human }],
  ['an agent', agent, { actor: { kind: 'agent', name: 'codex', behalf: '林' } }],
  [
    'a name that is too long',
    { ...human, name: `${'x'.repeat(199)}😀` },
    { actor: { ...human, name: 'x'.repeat(199) } },
  ],
  ['a group that is none', { ...human, activity: 'x' }, { actor: human }],
])('a commit message names %s', (_, author, activity) => {
  const [message, value = ''] = activityMessage('研究：新增 A', author).split(
    '\n\nSylvent-Activity: ',
  );
  expect([message, readActivity(value)]).toEqual(['研究：新增 A', activity]);
});

test('git takes the message of a card with any title', () => {
  // A NUL cannot stand in an argument for git, so it becomes a space; the text is cut to 1000
  // before the trailer is added.
  const [message = ''] = activityMessage(`一\0二${'x'.repeat(1_000_000)}`, human).split('\n\n');
  expect([message.slice(0, 3), message.length]).toEqual(['一 二', 1000]);
});

test.each([[undefined], [{ ...human, name: ' ' }], [{ kind: 'program', name: 'x' }]])(
  'whoever is no actor leaves the message as it is: %j',
  (author) => expect(activityMessage('研究', author)).toBe('研究'),
);

test('all that happens in one scope is one activity', () => {
  const scope = {};
  const authors = [human, agent].map((author) => activityAuthor(author, scope));
  const groups = authors.map(
    (author) => readActivity(activityMessage('', author).split(': ')[1] ?? '')?.group,
  );
  expect(groups[0]).toMatch(/^[0-9a-f-]{36}$/);
  expect(groups[1]).toBe(groups[0]);
});

// 'ä' is outside the base64url alphabet and 5000 characters exceed the 4096 allowed, so both are
// refused before decoding.
test.each(['', 'ä', 'e30', 'bm8', 'x'.repeat(5000)])('a damaged trailer %j says nothing', (value) =>
  expect(readActivity(value)).toBeNull(),
);
