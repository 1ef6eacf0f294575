/*
 * Tests `settleStatus` with a hypothesis that cites one source and rests on one assessment. The
 * cases change its body, its sources or nothing at all, and check whether the status stays, falls
 * back to untested, or disappears. `withStatus` serves both to build the card and to describe the
 * expected result.
 */
import { describe, expect, test } from 'vitest';
import type { CardBody, CardStatus, Reference } from '#yarex4/types';
import { type Card, settleStatus, withStatus } from './status.ts';

const revision = `git:sha1:${'a'.repeat(40)}`;
/**
 * The key doubles as the id of the target; `more` adds members such as a locator.
 */
const cite = (key: string, rel: string, more: object = {}): Reference => ({
  key,
  rel,
  target: { kind: 'record', id: key, repository: 'research', revision },
  ...more,
});
/**
 * The locator is what lets `findProof` accept this source.
 */
const source = cite('paper', 'source', { locator: { page: 3 } });

/** A hypothesis whose status rests on an assessment. */
function hypothesis(status: CardStatus): Card {
  const body = { role: 'hypothesis', title: '猜想', content: '甲导致乙' };
  const card = { format: 'yarex.record/4.1', id: 'card', type: 'card', refs: [source], body };
  return withStatus(card as unknown as Card, { status, basis: cite('accepted', 'assessment') });
}

describe('the status of a revised card', () => {
  // Each row has a name, the status before, the change to the body, and the status expected after
  // it.
  test.each<[string, CardStatus, Partial<CardBody>, CardStatus | undefined]>([
    ['stays while the claim is the same', 'supported', { importance: 5 }, 'supported'],
    ['is open again once the claim is another', 'refuted', { content: '乙导致甲' }, 'untested'],
    ['rests on nothing once the card is shelved', 'supported', { status: 'shelved' }, 'shelved'],
    ['goes when the card is no hypothesis any more', 'proven', { role: 'question' }, undefined],
    ['stays proven while claim and sources are the same', 'proven', { importance: 5 }, 'proven'],
    ['has to be proven again for another claim', 'proven', { scope: '成人' }, 'untested'],
  ])('%s', (_, status, change, expected) => {
    const previous = hypothesis(status);
    const revised = { ...previous, body: { ...previous.body, ...change } } as Card;
    const settled = settleStatus(previous, revised, { provesAnew: false });
    const open = withStatus(revised, { status: expected });
    // A status that stays leaves the revised card whole, with its assessment. Any other outcome
    // also has to lose the assessment and the `statusBasis`.
    expect(settled).toEqual(expected === status ? revised : open);
  });

  test('has to be proven again from other sources, and whenever somebody asks for it', () => {
    const previous = hypothesis('proven');
    // The added book has no locator, but the paper still has one. So the proof is found, and it is
    // the longer list of sources that reopens the card.
    const revised = { ...previous, refs: [...previous.refs, cite('book', 'source')] };
    const open = { body: { status: 'untested' } };
    expect(settleStatus(previous, revised, { provesAnew: false })).toMatchObject(open);
    // The card is compared with itself, so `provesAnew` alone makes the difference.
    expect(settleStatus(previous, previous, { provesAnew: true })).toMatchObject(open);
  });

  test('is not proven by sources that nobody can look up', () => {
    const previous = hypothesis('proven');
    // The same source without its locator: this throws rather than settling for `untested`.
    const revised = { ...previous, refs: [cite('paper', 'source')] };
    expect(() => settleStatus(previous, revised, { provesAnew: false })).toThrow(
      '已证明需要固定引用证明材料并给出位置；卡片保留待检验。',
    );
  });
});
