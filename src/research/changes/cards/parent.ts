/*
 * Builds the reference to a parent card after checking that the parent exists, is a card, and does
 * not lie below the card itself.
 */
import { failure } from '#base/failure';
import { parentRel } from '#research/records/projection';
import { rootOf } from '#view/version-handle';
import type { Context, Reference } from '#yarex4/types';

/** The reference that hangs a card below its parent; null without one. */
export function parentRef(
  records: Context['records'],
  { parentId, card }: { parentId?: string | null; card: string },
): Reference | null {
  if (!parentId) return null;
  const id = rootOf(parentId);
  if (id === card) throw failure('E_INPUT', '卡片不能挂在自己下面。');
  if (records.get(id)?.type !== 'card') {
    throw failure('E_INPUT', `上级卡片不存在或已移除：${parentId}`);
  }
  // A set visits members added during the walk, but each just once, so a loop among the stored
  // cards still ends it. Hanging `top` below `low` walks `low`, then `middle`, whose parent is
  // `top`, and fails.
  const above = new Set([id]); // grows while it is walked
  for (const upper of above) {
    const next = parentOf(records, upper);
    if (next === card) throw failure('E_INPUT', '不能挂到自己的下级下面，这会形成环。');
    if (next) above.add(next);
  }
  return { key: 'parent', rel: parentRel, target: { kind: 'record', id } };
}

function parentOf(records: Context['records'], id: string): string | undefined {
  const target = records.get(id)?.refs.find(({ rel }) => rel === parentRel)?.target;
  return target?.kind === 'record' ? target.id : undefined;
}
