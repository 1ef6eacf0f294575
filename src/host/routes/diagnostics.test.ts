/*
 * Sends an error report with ill-typed fields through the host and reads it back from the error
 * log.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startHost } from '#host/fixture';

test('what went wrong in a page stands in the error log, whatever else the page sends', async () => {
  const host = await startHost();
  onTestFinished(() => host.stop());
  // The list in kind and the text in status have the wrong type and are left out of the entry
  // below, while the key in the message is masked.
  const error = { stage: 'promise', kind: ['odd'], status: '404', message: 'No key sk-12345678' };
  expect((await host.ask('POST', '/api/diagnostics/error', error)).body).toEqual({ ok: true });
  expect(await host.studio.errorLog.recent()).toEqual([
    { time: expect.any(String), source: 'page', stage: 'promise', message: 'No key <key>' },
  ]);
});
