import { byteOrder } from '#base/byte-order';
import { type Canvas, isType, type YarexRecord } from '#yarex4/types';

/** The canvas with a new record on it; null when the record has no place there. */
export function addToCanvas(canvas: Canvas, record: YarexRecord): Canvas | null {
  const { id, refs } = record;
  const { objects, relations } = canvas;
  if (isShown(record)) {
    const others = objects.filter((object) => object.id !== id);
    return { ...canvas, objects: [...others, { id }].sort((a, b) => byteOrder(a.id, b.id)) };
  }
  if (record.type !== 'relation' || !relations) return null;
  const shown = new Set(objects.map((object) => object.id));
  const joins = refs.every(({ target }) => target.kind === 'record' && shown.has(target.id));
  return joins ? { ...canvas, relations: [...new Set([...relations, id])].sort(byteOrder) } : null;
}

/** Reading copies and a person's own words are shown with what they belong to. */
function isShown(record: YarexRecord): boolean {
  if (record.type === 'card') return true;
  if (!isType(record, 'material')) return false;
  const { derivation, origin } = record.body;
  return !derivation && origin?.kind !== 'user-statement';
}
