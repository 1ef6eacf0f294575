/** A name that every system accepts for a file, as close to the given one as possible. */
export function sanitizeSegment(name: string, fallback = 'file'): string {
  const safe = name
    .normalize('NFC')
    .replace(/[<>:"/\\|?*\p{Cc}]/gu, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '');
  if (!safe) return fallback;
  return shorten(deviceName.test(safe) ? `_${safe}` : safe);
}

/** The path itself, then `a-2.pdf`, `a-3.pdf` … */
export function numberedWorkspacePath(path: string, index: number): string {
  if (index <= 1) return path;
  const base = path.slice(path.lastIndexOf('/') + 1);
  const dot = base.lastIndexOf('.');
  const extension = dot > 0 && base.length - dot <= 16 ? base.slice(dot) : '';
  return `${path.slice(0, path.length - extension.length)}-${index}${extension}`;
}

/** Windows opens a device under these names, whatever the extension. */
const deviceName = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9])(?:\.|$)/i;

/**
 * Most file systems end a name at 255 bytes, which 86 Chinese characters exceed; 240 leave room
 * for a number. No character is halved, and no blank or dot left at the end, which Windows drops.
 */
function shorten(name: string): string {
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(240));
  return name.slice(0, Math.min(read, 160)).replace(/[\ud800-\udbff.\s]+$/, '');
}
