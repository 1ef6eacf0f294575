import { win32 } from 'node:path';
import { failure } from '#base/failure';
import { checkRelative } from '#view/text';

/** A file name that Windows, macOS and Linux all accept, as close to `name` as they allow. */
export function safeFilename(name: string, fallback = 'file'): string {
  const { stem, extension } = splitExtension(clean(name) || clean(fallback) || 'file');
  const filename = shorten(stem, { tail: extension, characters: 80, bytes: 180 }) + extension;
  return isDeviceName(filename) ? `_${filename}` : filename;
}

/**
 * The path with each part cleaned, and numbered when it is `used` already.
 * `used` also learns its lower-case form: on most disks `A.txt` would replace `a.txt`.
 */
export function safeRelativePath(relative: string, used = new Set<string>()): string {
  const parts = checkRelative(relative).split('/');
  const names = parts.map((part) => safeFilename(part));
  const { stem, extension } = splitExtension(names.at(-1) as string);
  let path = names.join('/');
  for (let number = 2; used.has(path) || used.has(path.toLowerCase()); number++) {
    const tail = `-${number}${extension}`;
    const numbered = shorten(stem, { tail, characters: 79, bytes: 179 }) + tail;
    path = names.with(-1, safeFilename(numbered)).join('/');
  }
  used.add(path).add(path.toLowerCase());
  return path;
}

/** The path itself, when every system can hold it. */
export function assertPortableRelative(relative: string): string {
  for (const part of checkRelative(relative).split('/')) {
    const refusal = refusals.find(([isRefused]) => isRefused(part));
    if (refusal) throw failure('E_PATH', `${refusal[1]}${relative}`, { path: relative });
  }
  return relative;
}

/** The last part of a path of any system: `C:\data\a.csv` ends in `a.csv` on macOS, too. */
export function crossPlatformBasename(path: unknown): string {
  return win32.basename(String(path ?? '')).normalize('NFC');
}

/** Windows opens a device under these names, whatever follows the first dot. */
export function isDeviceName(name: string): boolean {
  return /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i.test(name);
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const forbidden = /[<>:"/\\|?*\x00-\x1f\x7f]/g;

const refusals: readonly [(part: string) => boolean, string][] = [
  [(part) => part.search(forbidden) >= 0, '工作区路径包含 Windows 或跨平台非法字符：'],
  [(part) => /[. ]$/.test(part), '工作区路径段不能以句点或空格结尾：'],
  [isDeviceName, '工作区路径包含 Windows 保留设备名：'],
  [(part) => Buffer.byteLength(part) > 240, '工作区路径段过长：'],
];

function clean(name: string): string {
  return trim(name.normalize('NFC').replace(forbidden, '_'));
}

/** The lookbehind keeps a long row of blanks inside a text from being tried at each of them. */
function trim(name: string): string {
  return name.replace(/^[. ]+|(?<![. ])[. ]+$/g, '');
}

function splitExtension(filename: string): { stem: string; extension: string } {
  const dot = filename.lastIndexOf('.');
  const end = dot > 0 && filename.length - dot <= 16 ? dot : filename.length;
  return { stem: filename.slice(0, end), extension: filename.slice(end) };
}

/** As much of the stem as leaves room for the tail, in whole characters. */
function shorten(
  stem: string,
  { tail, characters, bytes }: { tail: string; characters: number; bytes: number },
): string {
  const kept = [...stem].slice(0, characters - [...tail].length);
  while (Buffer.byteLength(kept.join('') + tail) > bytes) kept.pop();
  return trim(kept.join(''));
}
