import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { runLimited } from '#base/run-limited';
import { type ByteIdentity, digestFile } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';

type Identities = (ByteIdentity | null)[];

/** Size and SHA-256 of each file, in their order; null for one that does not exist. */
export async function digestFiles(files: readonly string[]): Promise<Identities> {
  if (files.length > batchSize) return digestInThreads(files);
  return runLimited(files, (file) => digestFile(file).catch(nothingIfMissing), { limit: 8 });
}

/** Below this a thread takes longer to start than it saves; above, its answer would hold us up. */
const batchSize = 500;

async function digestInThreads(files: readonly string[]): Promise<Identities> {
  const batches = Array.from({ length: Math.ceil(files.length / batchSize) }, (_, index) =>
    files.slice(index * batchSize, (index + 1) * batchSize),
  );
  const threads = Array.from({ length: Math.min(4, batches.length) }, startThread);
  const idle = [...threads];
  const digestBatch = async (batch: readonly string[]): Promise<Identities> => {
    const thread = idle.pop() as Worker;
    thread.postMessage(batch);
    const [identities] = await once(thread, 'message');
    idle.push(thread);
    return identities;
  };
  try {
    return (await runLimited(batches, digestBatch, { limit: threads.length })).flat();
  } finally {
    await Promise.all(threads.map((thread) => thread.terminate()));
  }
}

function startThread(): Worker {
  return new Worker(new URL('./digest-thread.ts', import.meta.url));
}
