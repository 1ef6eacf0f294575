/*
 * Cuts the lists of the board down to the nodes and edges that its canvas names, and remembers the
 * latest answer.
 */
import type { BoardLists } from '#view/research-view';
import type { Canvas } from '#yarex4/types';

/** The lists of the board without what its canvas leaves out; the same ones until either changes. */
export class CanvasLists {
  #last: { lists: BoardLists; canvas: Canvas | null; shown: BoardLists } | null = null;

  show(lists: BoardLists, canvas: Canvas | null): BoardLists {
    // Inputs are compared by identity, not by content, so a list changed in place would go
    // unnoticed.
    if (this.#last?.lists !== lists || this.#last.canvas !== canvas) {
      this.#last = { lists, canvas, shown: canvas ? selectShown(lists, canvas) : lists };
    }
    return this.#last.shown;
  }
}

function selectShown(lists: BoardLists, canvas: Canvas): BoardLists {
  const objects = new Set(canvas.objects.map(({ id }) => id));
  const relations = canvas.relations && new Set(canvas.relations);
  const nodes = lists.nodes.filter(({ id }) => objects.has(id));
  // An edge needs both its ends on the canvas. Without a list of relations all such edges stay; an
  // empty list hides them all.
  const edges = lists.edges.filter(
    ({ id, from, to }) => objects.has(from) && objects.has(to) && (relations?.has(id) ?? true),
  );
  return { ...lists, nodes, edges };
}
