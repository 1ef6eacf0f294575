/*
 * Explains a tool call refused for its arguments, going from the most exact reason to the most
 * general. Any other failure gives null.
 */
import { isObject } from '#base/is-object';
import { translator } from '#rules/languages/translator';
import type { Activity } from '#rules/presentation/transcript-view';

/** Why a call of one of Sylvent's own tools did nothing, when its arguments were at fault. */
export function failureNote(activity: Activity, language?: unknown): string | null {
  const text = errorOf(activity);
  if (!text.startsWith('Input validation error')) return null;
  const translate = translator(language);
  // `<=200 characters` yields the limit `200`, kept as text for the sentence.
  const [, limit] = /Too big: expected string to have <=(\d+) characters/.exec(text) ?? [];
  if (limit) return translate('agentErrors.argumentTooLong', { limit });
  const isMissing = /Required|Too small/.test(text);
  return translate(isMissing ? 'agentErrors.argumentMissing' : 'agentErrors.invalidArguments');
}

function errorOf({ result, error }: Activity): string {
  const content = isObject(result) && Array.isArray(result.content) ? result.content : [];
  // The first text part of the result goes before the error's message, which is used when that
  // text is missing or empty.
  const text = content.find((part) => part?.type === 'text')?.text;
  return String(text || (isObject(error) && error.message) || '');
}
