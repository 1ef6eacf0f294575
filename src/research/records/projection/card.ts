/*
 * Shapes a card for readers from its body, its references and its `sylvent.card` extension. The
 * parent is taken from the references, since the stored body does not supply it here.
 */
import { isText } from '#core/record-values';
import type { ProjectedCard } from '#view/projected-record';
import type { CardBody, CardRole, YarexRecord } from '#yarex4/types';
import { parentRel } from './cite.ts';
import { extensionOf } from './extension.ts';

export function projectCard({ body, refs }: YarexRecord<string, CardBody>): ProjectedCard {
  const { next = [], reportedExperiment, ...rest } = body;
  const { category, readingIndex, chart, nextKinds } = extensionOf(body, 'sylvent.card');
  // Runs parallel to the titles in `next`: with two titles and one kind, the second title becomes
  // a `question`.
  const kinds = Array.isArray(nextKinds) ? (nextKinds as CardRole[]) : [];
  const parent = refs.find(({ rel }) => rel === parentRel)?.target;
  return {
    ...rest,
    ...(parent?.kind === 'record' && { parent: parent.id }),
    ...(isText(category) && { category }),
    ...(readingIndex !== undefined && { readingIndex }),
    ...(chart !== undefined && { chart }),
    ...(next.length > 0 && {
      next: next.map((title, index) => ({ kind: kinds[index] ?? 'question', title })),
    }),
    ...(reportedExperiment && { ranElsewhere: true }),
  };
}
