import type { ProducedNode, ProjectBoard } from '#api/state';
import type { ProjectSpace } from './services.ts';

/** The board of a research, with the run that wrote each card. */
export async function readBoard({
  research,
  conversation,
}: Pick<ProjectSpace, 'research' | 'conversation'>): Promise<ProjectBoard> {
  const board = await research.board();
  if (!conversation) return board;
  const ids = [...board.nodes, ...board.deletedCards].map(({ id }) => id);
  const runs = await conversation.sourceOf(ids);
  return {
    ...board,
    nodes: nameRuns(board.nodes, runs),
    deletedCards: nameRuns(board.deletedCards, runs),
  };
}

type Nodes = readonly ProducedNode[];

/** What did not change is the same object as before, so that nobody has to write it out again. */
const namedLists = new WeakMap<Nodes, Nodes>();
const namedNodes = new WeakMap<ProducedNode, ProducedNode>();

function nameRuns(nodes: Nodes, runs: ReadonlyMap<string, string>): Nodes {
  const named = nodes.map((node) => nameRun(node, runs.get(node.id)));
  const before = namedLists.get(nodes);
  if (before && named.every((node, index) => node === before[index])) return before;
  namedLists.set(nodes, named);
  return named;
}

function nameRun(node: ProducedNode, runId: string | undefined): ProducedNode {
  if (!runId) return node;
  const before = namedNodes.get(node);
  if (before?.runId === runId) return before;
  const named = { ...node, runId };
  namedNodes.set(node, named);
  return named;
}
