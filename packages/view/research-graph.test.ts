/*
 * Checks the graph's answers about citations, staleness, grounds and executions, mostly through an
 * in-memory research whose `put` returns the handle of the version it commits. Each test commits
 * records, then asks the graph for lists of handles or for a verdict. Bare ids and version handles
 * are used side by side, because the graph treats them differently: a version never changes, while
 * what a bare id stands for can. The last test builds two graphs by hand to check how one takes
 * over from the other.
 */
import { describe, expect, test } from 'vitest';
import { Derived } from '#base/derived';
import { YarexGraph } from './research-graph.ts';
import { idOf, MemoryResearch } from './research-view/fixture.ts';

const unknownVersion = `${idOf(1)}~sha1-${'f'.repeat(40)}`;

test('a record is cited by versions, each once, and not by what lies in the working tree', () => {
  const research = new MemoryResearch();
  const old = research.put(1, 'card');
  const cited = research.put(1, 'card');
  const first = research.put(2, 'card', {
    cites: [
      ['basis', old],
      ['mention', old],
    ],
  });
  const second = research.put(2, 'card', {
    cites: [
      ['basis', cited],
      ['experiment', idOf(1)],
    ],
  });
  const { graph } = research;
  // `first` cites `old` in two roles and is still listed once, because the citers of a record are
  // a set.
  expect(graph.citedBy(old)).toEqual([first]);
  expect(graph.citedBy(cited)).toEqual([second]);
  // `citedBy` compares the cited string exactly, so the bare id finds only the version that cites
  // it without a version.
  expect(graph.citedBy(idOf(1))).toEqual([second]);
  expect(graph.citersOf(old)).toEqual([first, second]);
  // Four versions and two bare ids: both kinds have outlines of their own.
  expect(graph.ofType('card')).toHaveLength(6);
});

test('a version that is not known is taken for the current one, unless the record is removed', () => {
  const research = new MemoryResearch();
  research.put(1, 'material');
  expect(research.graph.outline(unknownVersion)).toMatchObject({ type: 'material' });
  expect(research.graph.has(unknownVersion)).toBe(false);
  research.remove(1);
  expect(research.graph.outline(unknownVersion)).toBe(null);
  // The bare id keeps an outline, that of the removal, whereas `current` is empty and leaves
  // nothing to stand in for the unknown version.
  expect(research.graph.outline(idOf(1))).toMatchObject({ type: 'removal' });
  expect(research.graph.entities('material')).toEqual([]);
  expect(research.graph.entities('material', { includeRemoved: true })).toHaveLength(1);
});

test('what a version rests on is stale once there is a newer version of it', () => {
  const research = new MemoryResearch();
  const old = research.put(1, 'card');
  const citing = research.put(2, 'card', {
    cites: [
      ['basis', old],
      ['mention', old],
    ],
  });
  expect(research.graph.stale(citing)).toEqual([]);
  const current = [research.put(1, 'card')];
  // One entry although `old` is cited twice: a mention is no basis.
  expect(research.graph.stale(citing)).toEqual([{ cited: old, current }]);
});

describe('a card is grounded', () => {
  test('when its bases lead to a material or to a run that is over', () => {
    const research = new MemoryResearch();
    const material = research.put(1, 'material');
    const running = research.put(2, 'execution-start');
    const finished = research.put(3, 'execution-end');
    const observation = research.put(4, 'observation', { cites: [['source', material]] });
    const cards = [observation, running, finished].map((record, index) =>
      research.put(10 + index, 'card', { cites: [['evidence', record]] }),
    );
    const mention = research.put(20, 'card', { cites: [['mention', material]] });
    const grounded = [...cards, mention].map((card) => research.graph.grounded(card));
    expect(grounded).toEqual([true, false, true, false]);
  });

  test('not when cards rest on each other only, until one of them finds a ground', () => {
    const research = new MemoryResearch();
    research.put(1, 'card', { cites: [['basis', idOf(2)]] });
    const card = research.put(2, 'card', { cites: [['basis', idOf(1)]] });
    // Bare ids were reached on the way, so `grounded` remembers no verdict; a remembered `false`
    // would be wrong once card 1 gets its source below.
    expect(research.graph.grounded(card)).toBe(false);
    const material = research.put(3, 'material');
    research.put(1, 'card', { cites: [['source', material]] });
    expect(research.graph.grounded(card)).toBe(true);
  });

  test('however many ways lead through the same cards', () => {
    const research = new MemoryResearch();
    let layer = [research.put(0, 'card')];
    for (let depth = 1; depth < 40; depth++) {
      const cites = layer.map((card) => ['basis', card] as const);
      // Each card cites both cards of the layer before, which makes 2^38 paths from the last layer
      // down to card 0. The set of reached ids visits each card once, so the walk stays short.
      layer = [depth * 2, depth * 2 + 1].map((number) => research.put(number, 'card', { cites }));
    }
    expect(research.graph.grounded(layer[0] as string)).toBe(false);
  });
});

test('executions have an end once they are no longer running', () => {
  const research = new MemoryResearch();
  const task = research.put(1, 'task');
  research.put(2, 'execution-start', { outline: { task, state: 'running' } });
  const end = research.put(3, 'execution-end', { outline: { task, state: 'failed' } });
  research.put(4, 'execution-end');
  research.remove(4);
  expect(research.graph.executions()).toEqual([
    { start: idOf(2), task, ends: [] },
    { start: idOf(3), task, ends: [end] },
  ]);
});

test('a new graph tells what changed, also where history was rewritten', () => {
  const [cited, other, citing] = [idOf(1), idOf(2), idOf(3)];
  const [old, now] = [`${citing}~sha1-${'a'.repeat(40)}`, `${citing}~sha1-${'b'.repeat(40)}`];
  const outlines = new Map([
    [old, { type: 'card', cites: [cited], bases: [] }],
    [now, { type: 'card', cites: [other], bases: [] }],
  ]);
  const graphOf = (...current: string[]) => {
    const entity = { id: citing, type: 'card', versions: current, current, heads: current };
    const entities = new Map([[citing, { ...entity, removed: false }]]);
    return new YarexGraph({ outlines, entities, derived: new Derived() });
  };
  const [before, after] = [graphOf(old), graphOf(now)];
  // This call also builds the index of citers, which `changes` then hands to the new graph.
  expect(before.citersOf(cited)).toEqual([old]);
  const keys = YarexGraph.changes([citing], [before, after]);
  const lists = [cited, other].flatMap((record) => [`cited:${record}`, `cited:${record}:card`]);
  expect(keys).toEqual(expect.arrayContaining([citing, 'type:card', ...lists]));
  // Both graphs share one map of outlines, so an index built afresh would still list `old`. The
  // empty list shows that `changes` took it out of the index handed over.
  expect([after.citersOf(cited), after.citersOf(other)]).toEqual([[], [now]]);
});
