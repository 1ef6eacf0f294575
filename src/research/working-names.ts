import { cutText } from '#base/cut-text';
import { isDeviceName } from '#core/workfiles/safe-names';

export interface WorkingNameOptions {
  readonly maxLength?: number;
  readonly fallback?: string;
  /** Off for folders, whose names have no extension. */
  readonly keepExtension?: boolean;
}

/** The name under which a file or folder can lie in a project on every system. */
export function sanitizeWorkingName(
  rawName: unknown,
  { maxLength = 80, fallback = 'untitled', keepExtension = true }: WorkingNameOptions = {},
): string {
  const name = clean(String(rawName ?? ''));
  if (!name) return fallback;
  const extension = keepExtension ? (/(?<=.)\.[^.]{0,15}$/.exec(name)?.[0] ?? '') : '';
  const stem = name.slice(0, name.length - extension.length).replace(/[. ]+$/, '') || fallback;
  const limit = Math.max(8, maxLength - extension.length);
  const whole = shorten(stem, limit) + extension;
  return isDeviceName(whole) ? `_${whole}` : whole;
}

/** A recorded path with every part made such a name; null when nothing of it is left. */
export function sanitizeRelativeArtifactPath(path: string): string | null {
  const parts = path.split(/[/\\]/).map((part) => part.trim());
  const names = parts.filter((part) => !['', '.', '..'].includes(part));
  const file = names.pop();
  if (file === undefined) return null;
  const folders = names.map((name) =>
    sanitizeWorkingName(name, { maxLength: 44, fallback: 'dir', keepExtension: false }),
  );
  return [...folders, sanitizeWorkingName(file, { maxLength: 84, fallback: 'file' })].join('/');
}

function clean(name: string): string {
  return name
    .replace(/[<>:"/\\|?*\p{Cc}]+/gu, '_')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+|(?<![. ])[. ]+$/g, '');
}

function shorten(stem: string, limit: number): string {
  if (stem.length <= limit) return stem;
  const cut = cutText(stem, limit);
  return cut.replace(/[. _-]+$/, '') || cut;
}
