import { describe, expect, test } from 'vitest';
import { readable, type SearchHit, searchProject, snippet } from './project-search.ts';

const state = {
  nodes: [
    { id: 'card', title: 'Loss curve', content: 'its *rate* falls', updatedAt: '2026-02' },
    { id: 'half', title: 'Loss', content: 'no second word', updatedAt: '2026-03' },
  ],
  conversations: [
    { id: 'start', title: '', updatedAt: '2026-01' },
    { id: 'talk', title: 'Loss rate', updatedAt: '2026-01' },
  ],
  runs: [
    { id: 'old', request: 'loss', summary: 'rate', createdAt: '2026-01' },
    {
      id: 'new',
      request: '',
      messages: [{ text: 'Loss' }, { text: 'rate' }],
      createdAt: '2026-02',
    },
    { id: 'other', conversation: 'gone', request: 'loss rate' },
    { id: 'shown', request: 'loss rate', operation: { kind: 'critique' } },
  ],
  experiments: [
    { id: 'run', brief: 'lower the loss', criteria: 'by its rate', createdAt: '2026-01' },
    { id: 'archived', title: 'loss rate', archivedAt: '2026-01' },
  ],
};
const found = (query: string, options?: Parameters<typeof searchProject>[2]) =>
  searchProject(state, query, options).map(({ id, total, items }) => [
    id,
    total,
    items.map((item) => `${item.type} ${item.id} ${item.score}`),
  ]);

describe('a project is searched', () => {
  test('for all words of a query, titles first and then the newest', () => {
    expect(found(' Loss  RATE ')).toEqual([
      ['cards', 1, ['card card 4']],
      ['conversations', 3, ['conversation talk 7', 'turn new 2', 'turn old 2']],
      ['experiments', 1, ['experiment run 2']],
    ]);
  });

  test('in one group, together with what the host found outside', () => {
    const external: SearchHit[] = [
      { type: 'external', id: 'e', title: '', time: '2026-03', score: 2, snippet: 'loss rate' },
    ];
    expect(found('loss rate', { type: 'conversations', external })).toEqual([
      ['conversations', 4, ['conversation talk 7', 'external e 2', 'turn new 2', 'turn old 2']],
    ]);
  });

  test('with five hits of each group, or sixty of one', () => {
    const nodes = Array.from({ length: 70 }, (_, id) => ({ id: String(id), title: 'x' }));
    const shown = (type: 'all' | 'cards') =>
      searchProject({ ...state, nodes }, 'x', { type })[0]?.items.length;
    expect([shown('all'), shown('cards')]).toEqual([5, 60]);
  });

  test('for nothing without words', () => expect(found(' \n')).toEqual([]));
});

test.each([
  ['*bold* `x` # ~~a~~', 'bold x  a'],
  ['![Figure 1](a.png) and [a card](qel:ab/cd)', 'Figure 1 and a card'],
  ['[Ducks](https://a.test/Duck_(bird)), [x] (1)', 'Ducks, [x] (1)'],
  ['final_loss _is_ __low__ 损失_下降', 'final_loss is low 损失_下降'],
  ['see yarex:ref/a-b（ ）.', 'see .'],
  ['[sha=0123456789abcdef0] deadbeef', ' deadbeef'],
  [undefined, ''],
])('the Markdown %j reads %j', (markdown, text) => {
  expect(readable(markdown)).toBe(text);
});

describe('an excerpt', () => {
  const text = `${'o'.repeat(100)}hit${'u'.repeat(100)}`;
  test.each([
    ['begins a little before the first hit', text, `…${text.slice(76, 148)}…`],
    ['is all of a short text', 'a hit', 'a hit'],
    ['is the beginning when only the title has the word', 'o'.repeat(73), `${'o'.repeat(72)}…`],
    ['halves no character', `${'😀'.repeat(51)}ahit`, `…${'😀'.repeat(11)}ahit`],
  ])('%s', (_, from, shown) => {
    expect(snippet(from, ['none', 'hit'])).toBe(shown);
  });
});
