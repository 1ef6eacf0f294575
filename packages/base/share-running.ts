/** Whoever asks for the same while it is under way gets the same outcome. */
export function shareRunning<Result>(
  running: Map<string, Promise<Result>>,
  key: string,
  run: () => Promise<Result>,
): Promise<Result> {
  const started = running.get(key);
  if (started) return started;
  const result = run().finally(() => running.delete(key));
  running.set(key, result);
  return result;
}
