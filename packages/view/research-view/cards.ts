/*
 * Puts together the lists of the board from the records. listCards asks for the files, turns the
 * shown cards and materials into nodes, and sorts these into live, deleted and supporting ones.
 * The live nodes then decide which edges appear, and the references of cards and summary decide
 * which observations do. Views come through the room and are mapped in batches.
 */
import { byteOrder } from '#base/byte-order';
import { mapFetched } from '#base/fetched';
import { filled } from '#base/filled';
import type { Board, BoardNode, MaterialNode, ObservationNode, RefView } from '#view/board';
import type { Entity } from '#view/research-graph';
import { listEdges } from './edges.ts';
import { mapInTurns } from './keep.ts';
import { filesOf } from './material-files.ts';
import { viewNode } from './node.ts';
import { observationView } from './observations.ts';
import { summaryView } from './summary.ts';
import { findOf, type ViewRoom, versionOf } from './view-room.ts';

/** The part of the board that is computed from the records. */
export type BoardLists = Omit<Board, 'protocol' | 'project' | 'revision' | 'view' | 'viewSaved'>;

export function listCards(room: ViewRoom): BoardLists {
  findFiles(room);
  const all = mapInTurns(findShown(room), ({ id }) => viewNode(room, id) ?? []).flat();
  // A group without nodes is absent from the result, hence the defaults.
  const { live = [], deleted = [], supporting = [] } = Object.groupBy(all, placeOf);
  // Nodes created at the same time are ordered by id, so the order doesn't depend on how they were
  // listed.
  const nodes = live.sort((a, b) => byteOrder(a.createdAt, b.createdAt) || byteOrder(a.id, b.id));
  const ids = new Set(nodes.map(({ id }) => id));
  const edges = listEdges(room, { includeRetired: true });
  // Both ends must be live nodes: an edge to a deleted card or a supporting page is left out,
  // retired or not.
  const shownEdges = edges.filter(({ from, to }) => ids.has(from) && ids.has(to));
  const summary = summaryView(room);
  // Deleted cards count here as well, so the observations that they cite stay on the board.
  const cards = [...nodes, ...deleted].filter((node) => node.kind === 'note');
  return {
    nodes,
    ...(summary && { summary: summary.content, summaryMeta: summary.meta }),
    ...filled({
      supportingMaterials: supporting as MaterialNode[],
      observations: findObservations(room, [...cards, summary?.meta ?? {}]),
    }),
    edges: shownEdges.filter(({ retired }) => !retired),
    ...filled({ retiredEdges: shownEdges.filter(({ retired }) => retired) }),
    deletedCards: deleted,
  };
}

/** Asks for all files at once: to find a missing one takes a search through the whole workspace. */
function findFiles(room: ViewRoom): void {
  const { graph } = room.source;
  room.keep('files', () => {
    const versions = graph.entities('material', { includeRemoved: true }).map(newestOf);
    const materials = versions.flatMap((version) => findOf(room, version, 'material') ?? []);
    mapFetched(materials.flatMap(filesOf), ({ hash }) => room.source.isLocal(hash));
  });
}

/** Reading copies and what people said belong to whatever they are about. */
function findShown({ source: { graph } }: ViewRoom): readonly Entity[] {
  const entities = ['card', 'material'].flatMap((type) =>
    graph.entities(type, { includeRemoved: true }),
  );
  return entities.filter((entity) => {
    const { derived, said } = graph.outline(newestOf(entity)) ?? {};
    return !derived && !said;
  });
}

function newestOf({ versions }: Entity): string {
  return versions.at(-1) ?? '';
}

function placeOf(node: BoardNode): 'live' | 'deleted' | 'supporting' {
  // Comes before the check for deletion, so a deleted PDF page still counts as supporting.
  if (node.kind === 'material' && node.material.pdfPage) return 'supporting';
  return node.deletedAt ? 'deleted' : 'live';
}

/** The observations that these lead to by their references, also through others. */
function findObservations(
  room: ViewRoom,
  citing: readonly { readonly refs?: readonly RefView[] }[],
): readonly ObservationNode[] {
  const found = new Map<string, ObservationNode>();
  for (let next = citing; next.length > 0; ) {
    const versions = new Set<string>();
    for (const { refs = [] } of next) {
      for (const { kind, record } of refs) {
        if (kind === 'observation') versions.add(versionOf(room, record));
      }
    }
    // Leaving out what was found already ends the loop even when observations cite each other. If
    // a card cites A, A cites B and B cites A, the rounds find A, then B, then nothing. The
    // difference compares versions with the keys of the map, so view.record has to be the version
    // that was asked for.
    const views = mapFetched(versions.difference(found), (id) => observationView(room, id));
    for (const view of views) found.set(view.record, view);
    next = views;
  }
  return [...found.values()];
}
