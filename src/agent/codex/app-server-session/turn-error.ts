/** What Codex says of a failure; empty when it says nothing. */
export function formatAppServerTurnError(error: unknown): string {
  if (typeof error === 'string') return error.trim();
  const { message, additionalDetails } = Object(error);
  const text = String(message ?? '').trim();
  const details = String(additionalDetails ?? '').trim();
  if (!text || !details) return text || details;
  return text.includes(details) ? text : `${text} (${details})`;
}
