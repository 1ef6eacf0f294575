/**
 * What `task` gives for each item, in their order, with at most `limit` tasks at a time.
 * After a failure no further task begins, and those that run are waited for.
 */
export async function runLimited<T, R>(
  items: readonly T[],
  task: (item: T) => Promise<R>,
  { limit }: { limit: number },
): Promise<R[]> {
  const results = new Array<R>(items.length);
  const waiting = items.entries();
  let failed = false;
  const work = async () => {
    for (const [index, item] of waiting) {
      if (failed) return;
      try {
        results[index] = await task(item);
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  };
  const workers = Array.from({ length: Math.min(limit, items.length) }, work);
  await Promise.allSettled(workers);
  await Promise.all(workers);
  return results;
}
