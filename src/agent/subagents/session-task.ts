import { type SessionRecord, textOf } from './session-record.ts';

/** The task that a record gives to the agent of this path; null when it gives none. */
export function readTask({ type, payload }: SessionRecord, path: string | null): string | null {
  if (type !== 'response_item') return null;
  const { content, role, recipient } = payload;
  if (payload.type === 'message' && role === 'user') return checkTask(textOf(content));
  if (payload.type !== 'agent_message' || recipient !== path) return null;
  const text = [content].flat().map(readPart).join('');
  return checkTask(text.replace(header, ''));
}

/** What Codex itself tells an agent comes in tags. */
function checkTask(text: string): string | null {
  const task = text.trim();
  return task && !task.startsWith('<') ? task : null;
}

const header = /^message type:\s*[a-z_]+\s*((task name|sender):.*\n)*(payload:\s*)?/i;

/** The text is encrypted where the model's service does that; others leave it as it is. */
function readPart(part: { text?: string; encrypted_content?: string } | null): string {
  const { text, encrypted_content: sealed = '' } = Object(part);
  return text ?? (/^[\w+/=-]{80,}$/.test(sealed) ? '' : sealed);
}
