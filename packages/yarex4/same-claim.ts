import { byteOrder } from '#base/byte-order';
import { sameValue } from './check/same-value.ts';
import { targetIdentity } from './check/target-identity.ts';
import { linkedKeys } from './linked-keys.ts';
import type { CardBody, YarexRecord } from './types.ts';

type Card = Pick<YarexRecord<string, Partial<CardBody>>, 'id' | 'refs' | 'body'>;

/**
 * Whether two versions of a card claim the same, so that what was found about one holds for the
 * other. Labels, and references that the text does not link to, are no part of the claim.
 */
export function sameClaim(a: Card, b: Card): boolean {
  return a.id === b.id && sameValue(readClaim(a), readClaim(b));
}

function readClaim(card: Card) {
  const { role, title, content, scope } = card.body;
  const references = new Map(card.refs.map((reference) => [reference.key, reference]));
  const links = [...new Set(linkedKeys(card))].sort(byteOrder).map((key) => {
    const reference = references.get(key);
    return reference
      ? [key, reference.rel, targetIdentity(reference.target), reference.locator]
      : [key];
  });
  return { role, title, content, scope, links };
}
