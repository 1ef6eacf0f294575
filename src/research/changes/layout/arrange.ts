import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { byteOrder } from '#base/byte-order';
import type { Point } from '#view/board';
import type { Canvas, Context } from '#yarex4/types';

export interface Arrangement {
  readonly positions?: readonly (Point & { readonly id: string })[];
  /** The ids of objects that the page places itself from now on. */
  readonly release?: readonly string[];
}

/** The canvas with its objects so arranged, or null when they are already. */
export function arrange(
  canvas: Canvas | null,
  { positions = [], release = [], records }: Arrangement & Pick<Context, 'records'>,
): Canvas | null {
  const before = canvas ?? newCanvas(records);
  const objects = new Map(before.objects.map((object) => [object.id, object]));
  const present = positions.filter(({ id }) => records.has(id)); // others were removed meanwhile
  for (const { id, x, y } of present) objects.set(id, { ...objects.get(id), id, x, y });
  for (const id of release) {
    const object = objects.get(id);
    if (object) objects.set(id, withoutPlace(object));
  }
  const arranged = [...objects.values()].sort((a, b) => byteOrder(a.id, b.id));
  const isSame = canvas && isDeepStrictEqual(arranged, canvas.objects);
  return isSame ? null : { ...before, objects: arranged };
}

function withoutPlace({ x: _x, y: _y, ...object }: Canvas['objects'][number]) {
  return object;
}

/** Shows every card and material that there is. */
function newCanvas(records: Context['records']): Canvas {
  const shown = records.values().filter(({ type }) => type === 'card' || type === 'material');
  return {
    format: 'yarex.canvas/4.1',
    id: randomUUID(),
    title: '研究主线',
    objects: Array.from(shown, ({ id }) => ({ id })),
  };
}
