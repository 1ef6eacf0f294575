// Reads documents in a thread of its own: a large one takes seconds, and a broken one may take
// all memory that there is.
import { parentPort } from 'node:worker_threads';
import { codeOf, messageOf } from '#base/failure';
import type { ReadingCopy } from '#research/document-readers';
import { officeReading } from './office-reading.ts';
import { pdfReading } from './pdf-reading.ts';
import type { Answer, ReadingTask } from './threaded-reader.ts';

parentPort?.on('message', async (task: ReadingTask) => {
  parentPort?.postMessage(await answer(task));
});

async function answer(task: ReadingTask): Promise<Answer> {
  try {
    return { copy: await read(task) };
  } catch (error) {
    return { code: codeOf(error) ?? 'E_DOCUMENT', message: messageOf(error) };
  }
}

function read({ kind, bytes }: ReadingTask): Promise<ReadingCopy> | ReadingCopy {
  return kind === 'pdf' ? pdfReading(bytes) : officeReading(bytes, kind);
}
