import { setImmediate } from 'node:timers/promises';

/** The lines of a stored log. However long it is, others are served while it is read. */
export async function* storedLines(log: Uint8Array): AsyncGenerator<string> {
  const bytes = Buffer.from(log.buffer, log.byteOffset, log.length);
  let pause = 0;
  for (let start = 0, end = 0; start < bytes.length; start = end + 1) {
    end = bytes.indexOf('\n', start);
    if (end < 0) end = bytes.length;
    yield bytes.toString('utf8', start, end);
    if (end < pause) continue;
    await setImmediate();
    pause = end + 256 * 1024;
  }
}
