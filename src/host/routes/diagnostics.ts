/*
 * Takes error reports from pages and records them in the studio's error log, marked with the
 * source "page".
 */
import { post } from '#host/router';
import { textsOf } from '#host/texts-of';

export const diagnosticRoutes = [
  post('/api/diagnostics/error', async (call) => {
    const body = await call.json();
    const { stage, kind, message = '' } = textsOf(body);
    // A status of another type is dropped, not converted: 404 is kept, "404" is not.
    const status = typeof body.status === 'number' ? body.status : undefined;
    await call.studio.errorLog.record({ source: 'page', stage, kind, status, message });
    return { ok: true };
  }),
];
