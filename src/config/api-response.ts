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
  const text = await readText(response).catch((cause) => {
    throw responseIssue('body', undefined, { cause });
  });
  try {
    return { body: JSON.parse(text), text };
  } catch {
    throw responseIssue('json', text); // the parser's own message would quote the answer
  }
}

/** No answer is longer, but a broken service can send without end. */
const maxBytes = 64 * 1024 * 1024;

async function readText({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > maxBytes) throw new Error('The answer does not end');
    chunks.push(chunk);
  }
  return new TextDecoder().decode(Buffer.concat(chunks, size));
}
