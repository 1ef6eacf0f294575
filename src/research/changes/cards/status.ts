import { failure } from '#base/failure';
import { json } from '#yarex4/format';
import { sameClaim } from '#yarex4/same-claim';
import type { CardBody, CardStatus, Reference, YarexRecord } from '#yarex4/types';

export type Card = YarexRecord & YarexRecord<'card', CardBody>;

/**
 * The revised card with the status that it may keep: what was found holds for one claim only, and a
 * proof also for the sources that it is taken from. `provesAnew` asks for another proof all the same.
 */
export function settleStatus(
  previous: Card,
  revised: Card,
  { provesAnew }: { provesAnew: boolean },
): Card {
  const { role, status } = revised.body;
  if (role !== 'hypothesis') return withStatus(revised, {});
  if (!status || status === 'untested' || status === 'shelved') {
    return withStatus(revised, { status });
  }
  const proof = status === 'proven' && findProof(revised);
  const holds =
    sameClaim(previous, revised) &&
    (!proof || (!provesAnew && json(proof) === json(listSources(previous))));
  return holds ? revised : withStatus(revised, { status: 'untested' });
}

/** The card with a status that rests on this assessment alone, or on none. */
export function withStatus(
  card: Card,
  { status, basis }: { status?: CardStatus; basis?: Reference },
): Card {
  const { status: _status, statusBasis: _basis, ...body } = card.body;
  const refs = card.refs.filter(({ rel }) => rel !== 'assessment');
  return {
    ...card,
    refs: basis ? [...refs, basis] : refs,
    body: { ...body, ...(status && { status }), ...(basis && { statusBasis: [basis.key] }) },
  };
}

/** The sources that prove what the card claims; one of them has to say where. */
export function findProof(card: Card): readonly Reference[] {
  const sources = listSources(card);
  if (sources.some(({ locator }) => locator)) return sources;
  throw failure('E_INPUT', '已证明需要固定引用证明材料并给出位置；卡片保留待检验。');
}

function listSources({ refs }: Card): readonly Reference[] {
  return refs.filter(({ rel }) => rel === 'source');
}
