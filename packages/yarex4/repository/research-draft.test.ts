/*
 * Checks how change sets become documents and what they are refused for. All cases run against one
 * small context with a single card, through a helper that supplies a revision and marks one id as
 * used. Nothing touches the disk, as a draft is made in memory.
 */
import { expect, test } from 'vitest';
import type { Context, YarexRecord } from '#yarex4/types';
import { card } from './fixture.ts';
import { type ChangeSet, type DraftConditions, draftChanges } from './research-draft.ts';

/**
 * `known` is in the context, `fresh` was never seen, and `used` is absent from the context but
 * reported as an earlier id.
 */
const [known, fresh, used] = [1, 2, 3].map(
  (number) => `00000000-0000-4000-8000-00000000000${number}`,
) as [string, string, string];

const record = (id: string, more: object = {}) =>
  ({
    format: 'yarex.record/4.1',
    id,
    type: 'card',
    refs: [],
    body: card('一'),
    ...more,
  }) as YarexRecord;

const context: Context = {
  manifest: { format: 'yarex.repository/4.1', id: known, name: '研究' },
  records: new Map([[known, record(known)]]),
  canvases: new Map(),
  conversations: new Map(),
  issues: [],
  revision: null,
};

/**
 * Conditions are spread last, so a case can take the revision away with `null`. Any non-empty text
 * serves as a revision here.
 */
function draft(changes: ChangeSet, conditions: DraftConditions = {}) {
  const isUsed = (id: string) => id === used;
  return draftChanges(context, changes, { expectedRevision: 'seen', isUsed, ...conditions });
}

test('a change set merges into what is there and leaves alone what was read', () => {
  // The first entry is a patch for a card that exists, the second a whole new record; both travel
  // in the same list.
  const changes = { records: [{ id: known, body: { title: '二', scope: '这里' } }, record(fresh)] };
  const { documents, recordIds, context: next } = draft(changes);
  const changed = record(known, { body: card('二', { scope: '这里' }) });
  expect([...next.records]).toEqual([
    [known, changed],
    [fresh, record(fresh)],
  ]);
  expect([...documents.values()]).toEqual([changed, record(fresh)]);
  expect(recordIds).toEqual([known, fresh]);
  // The draft works on copies, so the context given to it must still hold the old title.
  expect(context.records.get(known)).toEqual(record(known));
});

test('a record can be replaced whole, for a merge would take null for a deletion', () => {
  // As a patch, `empty: null` would delete the member; replaced whole, the record keeps it.
  const body = card('二', { extensions: { 'a.b': { empty: null } } });
  const { documents } = draft({ replace: [record(known, { body })] });
  expect([...documents.values()]).toEqual([record(known, { body })]);
  expect(() => draft({ replace: [record(fresh)] })).toThrow('待修改的对象不存在。');
});

test.each<[string, ChangeSet, string]>([
  ['a record', { records: [{ id: known }] }, '修改已有对象必须提供 expectedRevision。'],
  ['the manifest', { manifest: { name: '新' } }, '修改清单必须提供 expectedRevision。'],
  ['a removed record', { remove: [known] }, '移除对象必须提供 expectedRevision。'],
])('%s changes only for who has read it', (_, changes, message) => {
  expect(() => draft(changes, { expectedRevision: null })).toThrow(message);
  // The same change passes with a revision, which shows that nothing else was wrong with it.
  expect(() => draft(changes)).not.toThrow();
});

// The codes are compared and not the messages. Three different rules lie behind `E_ID_MISMATCH`
// alone: an id used before, a record touched twice, and a removal of what does not exist.
test.each<[string, ChangeSet, string]>([
  ['gives the research another id', { manifest: { id: fresh } }, 'E_REPOSITORY_ID'],
  ['gives an id a second time', { records: [record(used)] }, 'E_ID_MISMATCH'],
  ['writes outside the record', { records: [record('../../x')] }, 'E_ID_MISMATCH'],
  ['writes a record twice', { records: [record(fresh), record(fresh)] }, 'E_ID_MISMATCH'],
  ['writes and removes', { records: [{ id: known }], remove: [known] }, 'E_ID_MISMATCH'],
  ['removes what is not there', { remove: [fresh] }, 'E_ID_MISMATCH'],
  ['makes a card something else', { records: [{ id: known, type: 'x.note' }] }, 'E_FIELD'],
  [
    'leaves a card without its title',
    { records: [{ id: known, body: { title: null } }] },
    'E_FIELD',
  ],
])('no change %s', (_, changes, code) => {
  expect(() => draft(changes)).toThrow(expect.objectContaining({ code }));
});
