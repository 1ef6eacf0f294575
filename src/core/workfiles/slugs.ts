import { sha256 } from '#system/digest';
import { crossPlatformBasename, isDeviceName } from './safe-names.ts';

interface SlugOptions {
  /** What tells apart two things without a Latin name; else the digest of the name does. */
  id?: string;
  maxLength?: number;
}

/** The Latin words of a text, joined by `-`; a text without any becomes `fallback-1a2b3c4d`. */
export function englishSlug(
  value: string,
  { fallback = 'item', id = '', maxLength = 48 }: SlugOptions & { fallback?: string } = {},
): string {
  const limit = Math.min(80, Math.max(8, maxLength));
  const words = findWords(value);
  if (/[a-z][^a-z]*[a-z]/.test(words.join(''))) {
    const slug = joinWords(words, limit);
    if (!isDeviceName(slug)) return slug;
  }
  const substitute = joinCut(findWords(fallback), 24) || 'item';
  return joinCut([substitute, ...distinguish(value.trim(), id)], limit);
}

/** A file name of Latin letters and digits that keeps its extension. */
export function englishFilename(
  name: string,
  fallback = 'file',
  { id, maxLength = 64 }: SlugOptions = {},
): string {
  const own = splitExtension(crossPlatformBasename(name));
  const substitute = splitExtension(fallback);
  const extension = (own.extension || substitute.extension).toLowerCase();
  const slug = englishSlug(own.stem, {
    fallback: substitute.stem || 'file',
    id,
    maxLength: maxLength - extension.length,
  });
  const filename = slug + extension;
  return isDeviceName(filename) ? `_${filename}` : filename;
}

function findWords(text: string): string[] {
  const letters = text.normalize('NFKD').replace(/[\u0300-\u036f]/g, '');
  return letters.toLowerCase().match(/[a-z0-9]+/g) ?? [];
}

/** Whole words only, except that a first word which is too long is cut. */
function joinWords([first = '', ...others]: readonly string[], limit: number): string {
  let slug = first.slice(0, limit);
  for (const word of others) {
    if (slug.length + 1 + word.length > limit) break;
    slug += `-${word}`;
  }
  return slug;
}

function joinCut(words: readonly string[], limit: number): string {
  return words.join('-').slice(0, limit).replace(/-$/, '');
}

function distinguish(value: string, id: string): string[] {
  const short = id
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')
    .slice(0, 8);
  if (short.length >= 4) return [short];
  return value ? [sha256(value).slice(0, 8)] : [];
}

function splitExtension(filename: string): { stem: string; extension: string } {
  const extension = /\.[a-z0-9]{1,12}$/i.exec(filename)?.[0] ?? '';
  return { stem: filename.slice(0, filename.length - extension.length), extension };
}
