import { apiDiagnostic, bridgeErrorMessage } from '#config/api-diagnostics';
import type { ResponseIssue } from '#config/api-response';
import { saveChatResponsePreview } from './previews.ts';

interface UpstreamOptions {
  /** What lets the agent in. */
  readonly authorization: string;
  readonly signal: AbortSignal;
  readonly fetch: typeof fetch;
}

/** The service behind the bridge, for one request of the agent. */
export class Upstream {
  readonly baseUrl: string;
  readonly #options: UpstreamOptions;

  constructor(baseUrl: string, options: UpstreamOptions) {
    this.baseUrl = baseUrl;
    this.#options = options;
  }

  /** Nothing else of what the agent says about itself goes out. */
  send(path: string, { headers, ...request }: RequestInit): Promise<Response> {
    const { authorization, signal, fetch } = this.#options;
    return fetch(this.baseUrl.replace(/\/+$/, '') + path, {
      ...request,
      headers: { authorization, 'content-type': 'application/json', ...headers },
      signal,
    });
  }

  /** Tells the agent what went wrong, in a form in which the host finds it again. */
  diagnose(issue: Partial<ResponseIssue>, response?: Response): string {
    const { reason = 'translate', raw } = issue; // whatever has no reason happened on our side
    const route = '/chat/completions';
    const previewId = saveChatResponsePreview(raw, this.#options.authorization);
    return bridgeErrorMessage({
      ...apiDiagnostic(this.baseUrl, { route, reason, response, error: issue }),
      ...(previewId && { previewId }),
    });
  }
}
