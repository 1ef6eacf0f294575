/*
 * Answers two questions about citations: whether the research relies on a material, and which
 * cards cite a given object. Both start from the graph's citers and count current versions only,
 * so a citation that was edited away or removed has no effect. Both also look beyond direct
 * citations: the first follows materials that cite the material, the second follows observations
 * made in it.
 */
import type { CitedBy } from '#view/board';
import { groupOf } from '#view/content';
import type { Entity } from '#view/research-graph';
import { currentCiters, readOf, type ViewRoom } from './view-room.ts';

/** Whether the research relies on a material. */
export function inUse({ source: { graph } }: ViewRoom, id: string): boolean {
  const materials = new Set([id]);
  // The set grows while it is walked, and the loop also visits what is added. Since a set holds
  // each id once, materials that cite each other do not make it endless.
  for (const material of materials) {
    for (const version of graph.citersOf(material)) {
      const type = graph.outline(version)?.type ?? '';
      // Skips superseded versions and types that do not count as use, such as `execution-start`,
      // the record of a run that goes on.
      if (!usingTypes.has(type) || !graph.entity(version)?.current.includes(version)) continue;
      if (type !== 'material') return true;
      materials.add(graph.rootOf(version)); // a copy or a page image, which may be used in its place
    }
  }
  return false;
}

/**
 * Materials are listed so that they are followed, but they do not count as use by themselves.
 */
const usingTypes = new Set([
  'card',
  'observation',
  'assessment',
  'task',
  'execution-end',
  'sylvent.summary',
  'material',
]);

/** The cards that cite something, or that rest on what was observed in a material. */
export function citedBy(room: ViewRoom, { id, type }: Entity): readonly CitedBy[] {
  const { graph } = room.source;
  const citing = currentCiters(room, id, { type: 'card' }).flatMap((version) => {
    const { cites } = readOf(room, version, 'card');
    // Versions are compared by their record, so citing an older version counts too. A card that
    // cites the object in two roles yields two entries at this point.
    const roles = cites.filter(({ record }) => record && graph.rootOf(record) === id);
    return roles.map(({ as }) => viewCitation(room, version, { as }));
  });
  // Only materials take this second path: a card that cites an observation made in the material
  // rests on the material as well.
  const observations = type === 'material' ? currentCiters(room, id, { type: 'observation' }) : [];
  const resting = observations
    .flatMap((observation) => currentCiters(room, observation, { type: 'card' }))
    .map((version) => viewCitation(room, version, { as: 'evidence' }));
  // Direct citations come first, and a card is not listed as citing itself.
  const others = [...citing, ...resting].filter((card) => card.id !== id);
  // The first entry of each group and card is kept. A card that cites a material as `source` and
  // also an observation made in it has both under `basis`, so it appears once, as `source`.
  const onePerGroup = Map.groupBy(others, (card) => `${card.group} ${card.id}`);
  return Array.from(onePerGroup.values(), ([first]) => first as CitedBy);
}

function viewCitation(room: ViewRoom, version: string, { as }: { as: string }): CitedBy {
  const { title, role } = readOf(room, version, 'card').body;
  const id = room.source.graph.rootOf(version);
  return { id, title, as, group: groupOf(as), ...(role && { role }) };
}
