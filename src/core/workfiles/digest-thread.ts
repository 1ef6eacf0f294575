// Digests lists of files in a thread of its own. There it may wait for the disk, which takes a
// tenth of the time that opening, reading and closing small files through the event loop takes.
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';
import type { ByteIdentity } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';

parentPort?.on('message', (files: readonly string[]) => {
  parentPort?.postMessage(files.map(digest));
});

const buffer = Buffer.allocUnsafeSlow(1024 * 1024);

function digest(file: string): ByteIdentity | null {
  let descriptor: number;
  try {
    descriptor = openSync(file, 'r');
  } catch (error) {
    return nothingIfMissing(error);
  }
  try {
    const hash = createHash('sha256');
    let byteSize = 0;
    for (let size = readSync(descriptor, buffer); size > 0; size = readSync(descriptor, buffer)) {
      hash.update(buffer.subarray(0, size));
      byteSize += size;
    }
    return { byteSize, sha256: hash.digest('hex') };
  } finally {
    closeSync(descriptor);
  }
}
