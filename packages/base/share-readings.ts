import { createSerialQueue } from './serial-queue.ts';

interface Reading<Value> {
  /** Infinite while it waits for its turn. */
  startedAt: number;
  readonly value: Promise<Value>;
}

/** How old a reading may be that somebody is content with; by default it begins after the call. */
export interface ReadingAge {
  readonly maxAgeMs?: number;
}

/** Reads what changes all the time, once for all who ask meanwhile, and never twice at a time. */
export function shareReadings<Value>(
  read: () => Promise<Value>,
): (age?: ReadingAge) => Promise<Value> {
  const inTurn = createSerialQueue();
  let latest: Reading<Value> | undefined;
  return ({ maxAgeMs = 0 } = {}) => {
    if (latest && performance.now() - latest.startedAt < maxAgeMs) return latest.value;
    const value = inTurn(() => {
      reading.startedAt = performance.now();
      return read();
    });
    const reading: Reading<Value> = { startedAt: Number.POSITIVE_INFINITY, value };
    latest = reading;
    value.catch(() => {
      reading.startedAt = Number.NEGATIVE_INFINITY; // the next one tries again
    });
    return value;
  };
}
