/**
 * Runs steps at the same time and waits for every one of them, also after a failure: nothing goes
 * on behind the caller's back. Of several failures the first in the list is thrown.
 */
export async function settleAll<const Steps extends readonly unknown[]>(
  steps: Steps,
): Promise<{ -readonly [Index in keyof Steps]: Awaited<Steps[Index]> }> {
  await Promise.allSettled(steps);
  return Promise.all(steps);
}
