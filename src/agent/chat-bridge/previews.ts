import { LruMap } from '#base/lru-map';
import { modelResponsePreview, type ResponsePreview } from '#config/response-preview';

const responsePreviews = new LruMap<string, ResponsePreview>(64);

/**
 * Keeps the beginning of what a service answered for the run that fails by it. The agent is given
 * its id alone, so that it stands in none of the agent's logs.
 */
export function saveChatResponsePreview(
  raw: string | undefined,
  authorization: string,
): string | null {
  const preview = modelResponsePreview(raw, authorization.replace(/^Bearer\s*/i, ''));
  if (!preview) return null;
  const id = crypto.randomUUID();
  responsePreviews.set(id, preview);
  return id;
}

/** Whoever takes it is the only one. */
export function takeChatResponsePreview(id: string): ResponsePreview | undefined {
  const preview = responsePreviews.get(id);
  responsePreviews.delete(id);
  return preview;
}
