import { createSerialQueue } from '#base/serial-queue';

/** Tells a place and the size of what lies there. */
export type Visit = (place: string, size: number) => void;

/** The places where something of this size lies. */
export type FindBySize = (size: number) => Promise<readonly string[]>;

/**
 * Finds places by size, for content of another size need not be read. Many callers share one walk
 * through all places, but never one that began before they asked: it may have passed by theirs.
 */
export function createSizeIndex(walk: (visit: Visit) => Promise<void>): FindBySize {
  const enqueue = createSerialQueue();
  let next: { sizes: Set<number>; places: Promise<Map<number, string[]>> } | null = null;

  function planWalk() {
    const sizes = new Set<number>();
    const places = enqueue(async () => {
      next = null;
      const found = new Map(Array.from(sizes, (size) => [size, [] as string[]]));
      await walk((place, size) => found.get(size)?.push(place));
      return found;
    });
    return { sizes, places };
  }

  return async function findBySize(size) {
    next ??= planWalk();
    next.sizes.add(size);
    return (await next.places).get(size) ?? [];
  };
}
