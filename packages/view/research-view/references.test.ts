/*
 * Checks how a card shows what it cites: the kind and state of the target, runs that are over, and
 * quoted passages. Each test writes the target first and holds on to the version handle, changes
 * the research if the case asks for it, and then lets one fixed card cite that handle. What is
 * compared is the first reference of that card's node.
 */
import { describe, expect, test } from 'vitest';
import type { CardNode, RefView } from '#view/board';
import type { CiteLocator } from '#view/projected-record';
import { hashOf, idOf, MemoryResearch } from './fixture.ts';

/**
 * The title is fixed, so versions made with this differ only in their content and in what `more`
 * adds.
 */
const card = (content: string, more?: object) => ({ body: { title: '卡片', content, ...more } });

/** What a card shows of a record that it cites. */
function refTo(
  research: MemoryResearch,
  record: string,
  { as = 'basis', locator }: { as?: string; locator?: CiteLocator } = {},
): RefView | undefined {
  // Number 99 is kept for the citing card. Calling this again in one test writes a new version of
  // it, and the node then shows the citation of the latest.
  research.put(99, 'card', { ...card('citing'), cites: [[as, record, locator]] });
  return (research.view.node(idOf(99)) as CardNode).refs?.[0];
}

// The last column is the expected state; undefined means that the reference has none, as when only
// the tags changed.
test.each<[string, (research: MemoryResearch) => unknown, RefView['state']]>([
  ['did not change', () => {}, undefined],
  [
    'has other tags only',
    (research) => research.put(1, 'card', card('a', { tags: ['x'] })),
    undefined,
  ],
  ['says something else', (research) => research.put(1, 'card', card('b')), 'updated'],
  ['is removed', (research) => research.remove(1), 'removed'],
])('a card cites another that by now %s', (_, change, state) => {
  const research = new MemoryResearch();
  const record = research.put(1, 'card', card('a'));
  // The change comes after the handle was taken, so the card cites the version from before it.
  change(research);
  // The cited card cites nothing itself, so it is ungrounded in every case, even once it is
  // removed.
  expect(refTo(research, record)).toEqual({
    ...{ id: idOf(1), record, as: 'basis', group: 'basis', kind: 'card', title: '卡片' },
    ...(state && { state }),
    ungrounded: true,
  });
});

// The last column holds what the reference has besides record, role and group. In the second case
// the end of a real handle is altered, so it names a known record but a version that cannot be
// found.
test.each<[string, string, (research: MemoryResearch) => string, object]>([
  ['nothing that is here', 'source', () => `${idOf(1)}~sha1-${'f'.repeat(40)}`, { missing: true }],
  [
    'a version whose history is lost',
    'source',
    (research) => research.put(1, 'material').replace(/.$/, 'f'),
    { missing: true },
  ],
  [
    'a paper',
    'source',
    (research) =>
      research.put(1, 'material', {
        body: { name: 'p.pdf', object: hashOf(1), mediaType: 'application/pdf' },
      }),
    { id: idOf(1), kind: 'material', title: 'p.pdf', pdf: true },
  ],
  [
    'a material that is known by name only',
    'source',
    (research) => research.put(1, 'material', { body: { name: 'p', origin: 'doi' } }),
    { id: idOf(1), kind: 'material', title: 'p', unfetched: true },
  ],
  [
    'what a person said',
    'source',
    (research) => {
      // The words themselves are the file's text; with the outline `said` they are expected as the
      // quote of the reference.
      research.files.set(hashOf(1), '原话');
      return research.put(1, 'material', {
        body: { name: 'w', object: hashOf(1) },
        outline: { said: true },
      });
    },
    { id: idOf(1), kind: 'material', title: 'w', said: true, speaker: 'human', quote: '原话' },
  ],
  [
    'an observation',
    'evidence',
    (research) =>
      research.put(1, 'observation', {
        body: { summary: 's', measurements: [{ name: 'F1', value: '1' }] },
      }),
    { id: idOf(1), kind: 'observation', title: 's', measure: { head: 'F1 1' }, ungrounded: true },
  ],
  [
    'an assessment',
    'mention',
    (research) =>
      research.put(1, 'assessment', { body: { reasoning: 'r', conclusion: 'refutes' } }),
    { id: idOf(1), kind: 'assessment', title: 'r', conclusion: 'refutes' },
  ],
  [
    'a run that goes on',
    'evidence',
    (research) => research.put(1, 'execution-start', { outline: { state: 'running' } }),
    { missing: true },
  ],
])('a card cites %s', (_, as, prepare, view) => {
  const research = new MemoryResearch();
  const record = prepare(research);
  // Of the roles in the table only `mention` has a group of its own; `source` and `evidence` both
  // belong to `basis`.
  const group = as === 'mention' ? 'mention' : 'basis';
  expect(refTo(research, record, { as })).toEqual({ record, as, group, ...view });
});

test('a run that is over is shown by the task that it ran', () => {
  const research = new MemoryResearch();
  const task = research.put(1, 'task', { body: { title: '任务' } });
  // The end of the run names the task by version and the run by the id of its start.
  const run = research.put(2, 'execution-end', {
    body: { task, start: idOf(2), status: 'failed' },
  });
  // The reference is identified by the version of the ended run, while `runId` is the record's id
  // and `experimentId` the id of the task without its version. The title is borrowed from the
  // task.
  expect(refTo(research, run, { as: 'evidence' })).toEqual({
    ...{ id: run, record: run, as: 'evidence', group: 'basis', kind: 'execution-end' },
    ...{ title: '任务', experimentId: idOf(1), runId: idOf(2), status: 'failed' },
  });
  expect(research.view.node(idOf(99))).toMatchObject({ executionId: run });
});

describe('a quoted passage', () => {
  /** A material whose file is of this type and holds this text, if any. */
  function file(research: MemoryResearch, number: number, { text = '', mediaType = 'text/plain' }) {
    const hash = hashOf(number);
    // Without a text the file is not stored, so its passages cannot be checked.
    if (text) research.files.set(hash, text);
    // `content` is the key under which `files` lists the hash and the media type; the same hash
    // stands as the object.
    const body = { name: 'm', object: hash, mediaType, content: 'content' };
    return { body, files: { content: [hash, mediaType] } } as const;
  }
  const stateOf = (research: MemoryResearch, record: string, locator: CiteLocator) =>
    refTo(research, record, { as: 'source', locator })?.quoteState;

  test('is looked for in the version that is cited', () => {
    const research = new MemoryResearch();
    const record = research.put(1, 'material', file(research, 1, { text: '旧的原文' }));
    // The newer version has another file, so a lookup in the current version instead of the cited
    // one would swap the first two results below.
    research.put(1, 'material', file(research, 2, { text: '新' }));
    const absent = research.put(2, 'material', file(research, 3, {}));
    expect(stateOf(research, record, { quote: '原文' })).toBe('verified');
    expect(stateOf(research, record, { quote: '新' })).toBe('missing');
    // A locator without a quote gives no state at all, which is not the same as `unchecked`.
    expect(stateOf(research, record, { page: 1 })).toBe(undefined);
    // Unchecked and not missing: the file is not here, so nothing can be said about the passage.
    expect(stateOf(research, absent, { quote: '原文' })).toBe('unchecked');
  });

  test('of a paper is looked for in the text that was made of that very file', () => {
    const research = new MemoryResearch();
    const paper = { mediaType: 'application/pdf' };
    const old = research.put(1, 'material', file(research, 1, paper));
    const copy = { ...file(research, 2, { text: '旧的原文' }), outline: { derived: true } };
    // The PDF has no copy yet, and its own file is not searched.
    expect(stateOf(research, old, { quote: '原文' })).toBe('unchecked');
    // The copy cites the handle of the old version, which ties it to file 1.
    research.put(2, 'material', { ...copy, cites: [['derived-from', old]] });
    const now = research.put(1, 'material', file(research, 3, paper));
    expect(stateOf(research, old, { quote: '原文' })).toBe('verified');
    // The copy belongs to the same record but was made of file 1, while the new version holds file
    // 3, so it does not vouch for the new one.
    expect(stateOf(research, now, { quote: '原文' })).toBe('unchecked');
  });

  test('of a folder is looked for in the file that is named', () => {
    const research = new MemoryResearch();
    research.files.set(hashOf(1), '原文').set(hashOf(2), '别的');
    const record = research.put(1, 'material', {
      body: {
        name: 'd',
        directory: {
          entries: [
            { path: 'a/b.txt', file: 'b' },
            { path: 'c.txt', file: 'c' },
          ],
        },
      },
      files: { b: [hashOf(1)], c: [hashOf(2)] },
    });
    const states = ['a/b.txt', 'c.txt', 'd.txt'].map((path) =>
      stateOf(research, record, { quote: '原文', path }),
    );
    // The first file holds the words and the second does not; the third path names no file of the
    // folder, so there is nothing to check.
    expect(states).toEqual(['verified', 'missing', 'unchecked']);
  });
});
