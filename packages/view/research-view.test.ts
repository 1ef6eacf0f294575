/*
 * Checks the whole board as the view assembles it: what is listed, in which order, and what is set
 * apart. The tests fill an in-memory research with numbered records and compare the numbers that
 * come back. The later ones are about cost: unchanged nodes must stay the same objects, a long
 * computation must let other work run, and missing files must be asked for together. Those depend
 * on object identity and call counts, so equal content alone does not satisfy them.
 */
import { describe, expect, test, vi } from 'vitest';
import { Fetched, whenFetched } from '#base/fetched';
import { hashOf, idOf, MemoryResearch } from './research-view/fixture.ts';

const card = (title: string, more?: object) => ({ body: { title, content: title, ...more } });
const relation = (from: number, to: number, more?: object) => ({
  body: { from: idOf(from), to: idOf(to), meaning: '引出', type: 'raises', ...more },
});
/**
 * Reads the number back from the last three characters of an id, so it serves only for numbers
 * below 1000.
 */
const idsOf = (nodes: readonly { id: string }[] = []) =>
  nodes.map(({ id }) => Number(id.slice(-3)));

test('the board of a new research is empty', () => {
  const { view } = new MemoryResearch();
  expect(view.cards()).toEqual({ nodes: [], edges: [], deletedCards: [] });
});

describe('the board shows', () => {
  test('cards and materials by their age, and removed ones apart', () => {
    const research = new MemoryResearch();
    const time = '2026-01-01T00:00:00Z';
    research.put(3, 'card', { ...card('c'), time });
    research.put(2, 'material', { body: { name: 'm', origin: 'doi' }, time });
    research.put(1, 'card', card('later'));
    research.put(4, 'card', card('removed'));
    research.remove(4);
    const { nodes, deletedCards } = research.view.cards();
    // Materials and cards are sorted together. Records 3 and 2 have the same time, and the lower
    // id comes first although it was put later.
    expect(idsOf(nodes)).toEqual([2, 3, 1]);
    // The fixture's clock moves on a minute with each commit, and the removal is the fifth.
    expect(deletedCards).toMatchObject([{ id: idOf(4), deletedAt: '2026-01-01T00:05:00.000Z' }]);
  });

  test('relations between what it shows, and retired ones apart', () => {
    const research = new MemoryResearch();
    for (const number of [1, 2, 3]) research.put(number, 'card', card(`${number}`));
    research.put(11, 'relation', { ...relation(1, 2), author: 'agent' });
    research.put(12, 'relation', relation(2, 3));
    // Has the same ends as relation 11; its type is what puts it among the retired edges.
    research.put(13, 'relation', relation(1, 2, { type: 'qualifies' }));
    research.put(14, 'relation', relation(1, 2));
    research.remove(14);
    research.remove(3);
    const board = research.view.cards();
    expect(board.edges).toEqual([
      {
        id: idOf(11),
        from: idOf(1),
        to: idOf(2),
        label: '引出',
        type: 'raises',
        version: 1,
        author: 'agent',
        recorded: true,
      },
    ]);
    expect(board.retiredEdges).toMatchObject([{ id: idOf(13), retired: true }]);
    research.put(3, 'card', card('restored'));
    // Relation 12 was never removed itself. It was hidden while card 3 was gone and returns with
    // it.
    expect(idsOf(research.view.cards().edges)).toEqual([11, 12]);
    // Removed relation 14 joins the list, but the retired 13 stays out even here.
    expect(idsOf(research.view.edges({ includeRemoved: true }))).toEqual([11, 12, 14]);
  });

  test('neither reading copies nor what people said, and page images apart', () => {
    const research = new MemoryResearch();
    const pdf = research.put(1, 'material', { body: { name: 'p', mediaType: 'application/pdf' } });
    research.put(2, 'material', { body: { name: 'copy' }, outline: { derived: true } });
    research.put(3, 'material', { body: { name: 'words' }, outline: { said: true } });
    const image = { name: 'page', mediaType: 'image/png' };
    research.put(4, 'material', { body: image, cites: [['source', pdf, { page: 7 }]] });
    // Removing all three shows that they do not turn up among the deleted cards either, while the
    // page image remains a supporting material.
    for (const number of [2, 3, 4]) research.remove(number);
    const { nodes, deletedCards, supportingMaterials } = research.view.cards();
    expect([idsOf(nodes), deletedCards]).toEqual([[1], []]);
    expect(supportingMaterials).toMatchObject([
      { material: { pdfPage: { id: idOf(1), page: 7 } } },
    ]);
  });

  test('the observations that references lead to, also through others', () => {
    const research = new MemoryResearch();
    const first = research.put(1, 'observation', { body: { summary: 'first' } });
    const second = research.put(2, 'observation', { cites: [['basis', first]] });
    research.put(3, 'observation');
    research.put(4, 'card', { ...card('c'), cites: [['evidence', second]] });
    const { observations } = research.view.cards();
    // Observation 2 is cited by the card and 1 only by observation 2, hence this order. Nothing
    // refers to observation 3, so it is missing.
    expect(observations).toMatchObject([{ id: idOf(2) }, { id: idOf(1), summary: 'first' }]);
  });

  test('the summary that was written last, as its file has it now', () => {
    const research = new MemoryResearch();
    const time = '2026-01-01T00:00:00Z';
    research.put(2, 'sylvent.summary', { body: { content: 'b', title: 'B', chips: [] }, time });
    research.put(1, 'sylvent.summary', { body: { content: 'a' }, time });
    // Both summaries have the same time, and here the higher id wins, though it was put first.
    expect(research.view.cards()).toMatchObject({ summary: 'b', summaryMeta: { title: 'B' } });
    // `write` changes the file without a commit: the text and title follow it, while the version
    // and time expected below remain those of the commit.
    research.write(2, { content: 'draft', title: undefined });
    const { summary, summaryMeta } = research.view.cards();
    expect(summary).toBe('draft');
    expect(summaryMeta).toEqual({
      id: idOf(2),
      record: expect.stringContaining(idOf(2)),
      version: 1,
      author: 'human',
      authorName: 'human',
      updatedAt: time,
    });
  });
});

test('an edit computes anew what it touches, and nothing else', () => {
  const research = new MemoryResearch();
  const material = research.put(0, 'material', { body: { name: 'm', origin: 'doi' } });
  for (let number = 1; number <= 50; number++) {
    research.put(number, 'card', { ...card(`${number}`), cites: [['source', material]] });
  }
  const before = research.view.cards();
  expect(research.view.cards()).toBe(before);
  research.put(7, 'card', { ...card('new'), cites: [['source', material]] });
  const after = research.view.cards();
  // Compares by identity, position by position, which works because card 7 keeps its place.
  // Material 0 is new as well, since it shows who cites it; the other 49 cards are the same
  // objects as before.
  expect(idsOf(after.nodes.filter((node, index) => node !== before.nodes[index]))).toEqual([0, 7]);
});

test('a large board is computed little by little, so that others are answered meanwhile', async () => {
  const research = new MemoryResearch();
  for (let number = 1; number <= 1200; number++) research.put(number, 'card', card(`${number}`));
  let turns = 0;
  // Counts turns of the event loop; the count would stay at 0 if the board were computed in one
  // go.
  const timer = setInterval(() => turns++);
  const { nodes } = await whenFetched(() => research.view.cards());
  clearInterval(timer);
  expect(nodes).toHaveLength(1200);
  expect(turns).toBeGreaterThan(0);
});

test('all files of a large board are looked for at once', () => {
  const research = new MemoryResearch();
  const body = { name: 'm', content: 'content' };
  for (let number = 1; number <= 1200; number++) {
    research.put(number, 'material', { body, files: { content: [hashOf(number)] } });
  }
  const search = vi.fn(async () => true);
  const files = new Fetched(search, { limit: 2000 });
  research.isLocal = (hash) => files.get(hash);
  expect(() => research.view.cards()).toThrow('not fetched yet');
  // A single failed pass has asked for all 1200 files. Stopping at the first missing one would
  // cost a pass for every file.
  expect(search).toHaveBeenCalledTimes(1200);
});
