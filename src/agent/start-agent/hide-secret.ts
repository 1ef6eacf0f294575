/** A shorter one could be part of any word. */
const shortest = 8;

/** Passes on what comes, a secret in it blotted out, also one that comes in two pieces. */
export async function* hideSecret(
  chunks: AsyncIterable<Uint8Array>,
  secret = '',
): AsyncGenerator<Uint8Array> {
  if (secret.length < shortest) return yield* chunks;
  const hidden = Buffer.from(secret);
  let held = Buffer.alloc(0);
  for await (const chunk of chunks) {
    const bytes = Buffer.concat([held, chunk]);
    for (let at = bytes.indexOf(hidden); at >= 0; at = bytes.indexOf(hidden, at)) {
      bytes.fill('*', at, at + hidden.length);
    }
    const end = bytes.length - countBegun(bytes, hidden);
    held = bytes.subarray(end);
    if (end > 0) yield bytes.subarray(0, end);
  }
  if (held.length > 0) yield held;
}

/** How many of the last bytes may be the beginning of the secret. */
function countBegun(bytes: Buffer, hidden: Buffer): number {
  let count = Math.min(hidden.length - 1, bytes.length);
  while (count > 0 && !bytes.subarray(-count).equals(hidden.subarray(0, count))) count--;
  return count;
}
