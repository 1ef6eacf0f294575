import { stripVTControlCharacters } from 'node:util';

/**
 * What the user opens, and types there in a device sign-in. What no space follows may not be there
 * as a whole; addresses within brackets belong to errors.
 */
export function findInvitation(output: string): { url: string | null; code: string | null } {
  const text = stripVTControlCharacters(output);
  const [url = null] = /(?<!\S)https:\/\/auth\.openai\.com\/\S+(?=\s)/.exec(text) ?? [];
  const [code = null] = /\b[A-Z\d]{4}-[A-Z\d]{4,5}(?=\s)/.exec(text) ?? [];
  return { url, code };
}

/** `end` is the exit code of Codex, or the signal that ended it. */
export function explainFailure(output: string, end: unknown): string {
  const text = stripVTControlCharacters(output).trim();
  if (/\bin use\b|\b10048\b/i.test(text)) return '本机 1455 端口被占用，换用设备码登录。';
  const lastLines = text.split(/\s*\n\s*/).slice(-3);
  return lastLines.join(' ').slice(-300).toWellFormed() || `登录未完成（退出码 ${end}）。`;
}
