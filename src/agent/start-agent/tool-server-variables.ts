import type { ResolvedOptions } from './resolve-options.ts';

/**
 * Tells the servers of tools where the host is, and which tools to offer. All variables are always
 * there, as the agent is told to pass them all on.
 */
export function toolServerVariables({
  canvas,
  compute,
  web,
}: Pick<ResolvedOptions, 'canvas' | 'compute' | 'web'>): Record<string, string> {
  return {
    SYLVENT_CANVAS_URL: canvas?.url ?? '',
    SYLVENT_CANVAS_TOKEN: canvas?.token ?? '',
    SYLVENT_CANVAS_TEMPORARY: canvas?.temporary ? '1' : '',
    SYLVENT_CANVAS_MANUSCRIPT: canvas?.manuscript ? '1' : '',
    SYLVENT_CANVAS_PAPER_RESUME: canvas?.paperResume ? '1' : '',
    SYLVENT_CANVAS_PLUGINS: canvas?.hasPluginTools ? '1' : zeroIfOff(canvas?.hasPluginTools),
    SYLVENT_CANVAS_BROWSER: zeroIfOff(canvas?.hasBrowser),
    SYLVENT_CANVAS_SSH: zeroIfOff(canvas?.hasRemoteSsh),
    SYLVENT_CANVAS_WIN_DIAG: zeroIfOff(canvas?.hasWinDiag),
    SYLVENT_CANVAS_EXTERNAL_REFS: zeroIfOff(canvas?.hasExternalRefs),
    SYLVENT_WEB: canvas ? web.host : '',
    SYLVENT_COMPUTE_URL: compute?.url ?? '',
    SYLVENT_COMPUTE_TOKEN: compute?.token ?? '',
  };
}

function zeroIfOff(hasTools: boolean | undefined): string {
  return hasTools === false ? '0' : '';
}
