import type { ApiReason } from './api-diagnostics.ts';

/** What a model service answered, when it is not what was asked for. */
export interface ResponseIssue extends Error {
  readonly reason: ApiReason;
  /** As it came, secrets included: only `modelResponsePreview` makes it fit to be shown. */
  readonly raw?: string | undefined;
}

export function responseIssue(
  reason: ApiReason,
  raw?: string,
  options?: { cause: unknown },
): ResponseIssue {
  return Object.assign(new Error(reason, options), { reason, raw });
}

export async function readApiJson(response: Response): Promise<{ body: unknown; text: string }> {
  const text = await response.text().catch((cause) => {
    throw responseIssue('body', undefined, { cause });
  });
  try {
    return { body: JSON.parse(text), text };
  } catch {
    throw responseIssue('json', text); // the parser's own message would quote the answer
  }
}
