/*
 * Checks single cards: how the working file, the commits and the citing records combine into one
 * node. Each test commits versions through the in-memory research and reads the node back by its
 * bare id, so it sees the current state. The experiment tests build a chain from card to task,
 * run, observation and assessment, since the outcome on the card is gathered along it. The last
 * test follows one basis through several edits, asking about the present and the past.
 */
import { describe, expect, test } from 'vitest';
import type { CardNode } from '#view/board';
import { idOf, MemoryResearch } from './fixture.ts';

const card = (content: string, more?: object) => ({ body: { title: '卡片', content, ...more } });
/**
 * The cast is unchecked: a missing card would only show when the result is used.
 */
const nodeOf = (research: MemoryResearch, number: number) =>
  research.view.node(idOf(number)) as CardNode;

test('a card shows what its file says, and its earlier versions', () => {
  const research = new MemoryResearch();
  research.placements.set(idOf(1), { x: 3, y: 4 });
  const first = research.put(1, 'card', { ...card('一', { importance: 5 }), author: 'agent' });
  const second = research.put(1, 'card', card('二', { tags: [], scope: '范围', inferred: false }));
  research.write(1, { title: '草稿' });
  // The title comes from the uncommitted file, the content from version 2. Version 2 names no
  // importance, so 3 is shown and not the 5 of version 1. Empty `tags` and a false `inferred` are
  // left out.
  expect(nodeOf(research, 1)).toEqual({
    id: idOf(1),
    record: second,
    ...{ author: 'agent', authorName: 'agent', version: 2, updatedBy: 'human' },
    ...{ createdAt: '2026-01-01T00:01:00.000Z', updatedAt: '2026-01-01T00:02:00.000Z' },
    ...{ x: 3, y: 4, protocol: 4, kind: 'note' },
    ...{ title: '草稿', content: '二', importance: 3, scope: '范围' },
    history: [
      {
        ...{ version: 1, record: first, title: '卡片', content: '一', importance: 5 },
        updatedAt: '2026-01-01T00:01:00.000Z',
      },
    ],
  });
});

test('a card is cited once in each group, and by what rests on an observation in it', () => {
  const research = new MemoryResearch();
  const material = research.put(1, 'material', { body: { name: 'm', origin: '' } });
  const observation = research.put(2, 'observation', { cites: [['source', material]] });
  research.put(3, 'card', {
    ...card('a', { role: 'judgment' }),
    cites: [
      ['source', material],
      ['basis', material],
      ['mention', material],
    ],
  });
  // Cites the material only by way of the observation, yet is listed among those that cite it.
  research.put(4, 'card', { ...card('b'), cites: [['evidence', observation]] });
  research.put(5, 'card', { ...card('old'), cites: [['source', material]] });
  // Drops the source that the version before cited; only current versions count, so card 5 is not
  // in the list.
  research.put(5, 'card', card('now'));
  const shown = { title: '卡片' };
  // Card 3 cites the material in three roles. `source` and `basis` fall into one group, where the
  // first stands for both; `mention` forms a second entry.
  expect(research.view.node(idOf(1))?.citedBy).toEqual([
    { ...shown, id: idOf(3), as: 'source', group: 'basis', role: 'judgment' },
    { ...shown, id: idOf(3), as: 'mention', group: 'mention', role: 'judgment' },
    { ...shown, id: idOf(4), as: 'evidence', group: 'basis' },
  ]);
});

describe('an experiment', () => {
  /** Planned for a card, run, observed and judged. */
  function tested() {
    const research = new MemoryResearch();
    const subject = research.put(1, 'card', card('假设', { role: 'experiment' }));
    const task = research.put(2, 'task', { cites: [['sylvent.card', subject]] });
    const run = (number: number, status: string, mode = 'formal') =>
      research.put(number, 'execution-end', {
        body: { start: idOf(number), task, status, mode },
        cites: [['task', task]],
      });
    // Run 3 is committed while the cites are being built, so it exists before the observation that
    // refers to it.
    const observation = research.put(4, 'observation', {
      cites: [['evidence', run(3, 'completed')]],
    });
    const judge = (number: number, conclusion: string) =>
      research.put(number, 'assessment', {
        body: { subject: idOf(1), conclusion, reasoning: '' },
        cites: [
          ['subject', subject],
          ['evidence', observation],
        ],
      });
    return { research, run, judge, observation };
  }

  test('shows what was found about it, newest first, and what became of its runs', () => {
    const { research, run, judge, observation } = tested();
    const older = judge(5, 'supports');
    const newer = judge(6, 'refutes');
    run(7, 'failed');
    // This trial is completed after the failed run 7 and still leaves the outcome at `failed`.
    run(8, 'completed', 'trial');
    const { assessments, experimentOutcome } = nodeOf(research, 1);
    expect(assessments).toMatchObject([
      { id: newer, evidence: [{ id: observation }] },
      { id: older },
    ]);
    // The verdict is that of the newer assessment, while `conclusions` counts both.
    expect(experimentOutcome).toEqual({
      ...{ status: 'failed', recentFailed: true, verdict: 'refutes' },
      conclusions: { supports: 1, refutes: 1 },
    });
    // Here the older assessment comes first, as this list is not sorted by time, and ids are those
    // of records, not of versions.
    expect(research.view.assessmentsCiting(observation)).toEqual([
      { assessmentId: idOf(5), cardId: idOf(1) },
      { assessmentId: idOf(6), cardId: idOf(1) },
    ]);
  });
});

test('a card is stale once its basis says something else, also when asked about the past', () => {
  const research = new MemoryResearch();
  const basis = research.put(1, 'card', card('一'));
  const citing = research.put(2, 'card', { ...card('c'), cites: [['basis', basis]] });
  research.put(1, 'card', card('一', { tags: ['x'] }));
  // The second version of the basis differs in its tags only, which does not make the card stale.
  expect(nodeOf(research, 2).stale).toBe(undefined);
  const current = [research.put(1, 'card', card('二'))];
  expect(nodeOf(research, 2).stale).toBe(true);
  expect(research.view.changedBasis(citing)).toEqual([{ cited: basis, current }]);

  const changed = { id: idOf(1), title: '卡片', version: 1, latest: 3 };
  // The four commits so far fall at minutes 1 to 4. At 00:03 only the change of tags has happened;
  // by 00:05 version 3 with its new content is there too.
  expect(research.view.changedBasisAt(citing, '2026-01-01T00:03')).toEqual([]);
  expect(research.view.changedBasisAt(citing, '2026-01-01T00:05')).toEqual([changed]);
  expect(research.view.changedBasisAt(citing, new Set([basis]))).toEqual([]);
  expect(research.view.changedBasisAt(citing, new Set([basis, ...current]))).toEqual([changed]);

  research.remove(1);
  // A removed basis counts as changed, with no current version to point to.
  expect(research.view.changedBasis(citing)).toEqual([{ cited: basis, current: [] }]);
});
