/*
 * One graph is filled in steps and asked between them, so an index built for an earlier question
 * must not outlive the next add.
 */
import { expect, test } from 'vitest';
import { RecordGraph } from './record-graph.ts';

test('the graph knows who cites a record, also one that arrives later', () => {
  const graph = new RecordGraph();
  graph.add('turn', { type: 'sylvent.turn', cites: ['message', 'message', 'card'] });
  expect(graph.citedBy('message')).toEqual(['turn']);
  graph.add('message', { type: 'sylvent.message', cites: [] });
  graph.add('title', { type: 'sylvent.title', cites: ['message'] });
  // Replacing a record keeps its place in the Map, so turn still precedes title, while its
  // citation of card goes.
  graph.add('turn', { type: 'sylvent.turn', cites: ['message'] });
  expect(graph.citedBy('message')).toEqual(['turn', 'title']);
  expect(graph.citedBy('card')).toEqual([]);
  expect(graph.ofType('sylvent.turn')).toEqual(['turn']);
  expect([graph.outline('title')?.cites, graph.outline('card')]).toEqual([['message'], null]);
});
