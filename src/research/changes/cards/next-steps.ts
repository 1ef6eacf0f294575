/*
 * Checks the suggested next steps and splits them into titles and roles. The two lists match by
 * position, so the role at index 1 belongs to the title at index 1.
 */
import { failure } from '#base/failure';
import { isObject } from '#base/is-object';
import { isText } from '#core/record-values';
import type { NextStep } from '#view/projected-record';
import type { CardRole } from '#yarex4/types';

/** The suggested next steps of a card, as it stores them. */
export function normalizeCardNext(next: readonly NextStep[]): {
  titles: string[];
  kinds: CardRole[];
} {
  if (!Array.isArray(next)) throw failure('E_INPUT', 'next 需要是数组。');
  const steps = (next as readonly unknown[]).map((step) => {
    // Anything that is no object becomes an empty one and fails the check below, instead of
    // breaking the destructuring.
    const { kind, title } = isObject(step) ? step : {};
    const role = cardRoles.find((known) => known === kind);
    if (!role || !isText(title)) throw failure('E_INPUT', '下一步需要合法的卡片角色与标题。');
    return { title: title.trim(), role };
  });
  return { titles: steps.map(({ title }) => title), kinds: steps.map(({ role }) => role) };
}

export const cardRoles: readonly CardRole[] = [
  'background',
  'question',
  'hypothesis',
  'experiment',
  'evidence',
  'judgment',
];
