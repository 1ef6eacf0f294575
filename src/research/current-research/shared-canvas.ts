import type { Point } from '#view/board';
import type { Canvas, Context } from '#yarex4/types';
import { assertValid } from './damage.ts';

/** The canvas that the board shows. */
export function findCanvas({ manifest, canvases }: Context): Canvas | null {
  const [first = null] = canvases.values();
  const canvas = canvases.get(manifest.defaultCanvas ?? '') ?? first;
  return canvas && assertValid(canvas);
}

/** Where things stand on it; what did not move keeps the same point. */
export function findPlacements(
  canvas: Canvas | null,
  before: ReadonlyMap<string, Point> | undefined,
): ReadonlyMap<string, Point> {
  const placements = new Map<string, Point>();
  for (const { id, x, y } of canvas?.objects ?? []) {
    if (x === undefined || y === undefined) continue;
    const point = before?.get(id);
    placements.set(id, point?.x === x && point.y === y ? point : { x, y });
  }
  return placements;
}
