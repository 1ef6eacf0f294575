import { codeOf } from '#base/failure';

/** For `catch`: null when what was looked for does not exist; every other failure goes on. */
export function nothingIfMissing(error: unknown): null {
  const code = codeOf(error);
  if (code === 'ENOENT' || code === 'ENOTDIR') return null; // Windows says the first for both
  throw error;
}
