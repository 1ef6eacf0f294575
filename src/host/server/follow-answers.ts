import { once } from 'node:events';
import type { Server, ServerResponse } from 'node:http';
import { untilAborted } from '#base/until-aborted';

const patienceMs = 3000;

/** The returned function waits until the answers under way have reached their pages. */
export function followAnswers(server: Server): () => Promise<void> {
  const open = new Set<ServerResponse>();
  server.on('request', (_, response) => {
    open.add(response);
    response.once('close', () => open.delete(response));
  });
  return async () => {
    const closed = Promise.allSettled(Array.from(open, (response) => once(response, 'close')));
    await untilAborted(closed, AbortSignal.timeout(patienceMs)).catch(() => {}); // no longer than that
  };
}
