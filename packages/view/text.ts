import { failure } from '#base/failure';

/** The path itself, when it stays below the folder that it is joined to on every system. */
export function checkRelative(path: unknown): string {
  if (typeof path !== 'string' || leavesFolder.test(path)) {
    throw failure('E_PATH', '文件路径无效。', { path });
  }
  return path;
}

/** A backslash, a drive, or a part that is empty, `.` or `..`. */
const leavesFolder = /\\|^[a-z]:\/|(?:^|\/)\.{0,2}(?:\/|$)/i;

/** The text of UTF-8 bytes, or null when they are none; cut bytes may end within a character. */
export function decodeText(bytes: Uint8Array, { truncated = false } = {}): string | null {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: truncated });
    return text.includes('\0') ? null : text;
  } catch {
    return null; // not UTF-8, or more than a text can hold
  }
}
