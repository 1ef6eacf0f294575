export type KeyedQueue = <T>(key: string, task: () => Promise<T>) => Promise<T>;

/** Tasks of one key run one after another, those of different keys side by side. */
export function createKeyedQueue(): KeyedQueue {
  const queues = new Map<string, Promise<unknown>>();
  return (key, task) => {
    const result = (queues.get(key) ?? Promise.resolve()).then(task);
    const settled = result
      .catch(() => {}) // whoever awaits `result` sees the failure
      .then(() => {
        if (queues.get(key) === settled) queues.delete(key);
      });
    queues.set(key, settled);
    return result;
  };
}
