import { createReadStream } from 'node:fs';
import { open } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { basename, extname } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { Reply } from './router.ts';

/** Text, bytes and streams go out as they are; everything else as JSON. */
export async function send(
  response: ServerResponse,
  { status, body, headers }: Reply,
): Promise<void> {
  response.statusCode = status;
  response.setHeaders(new Map(Object.entries({ ...safeHeaders, ...headers })));
  if (body instanceof Readable) await pipeline(body, response);
  else response.end(isFinished(body) ? body : JSON.stringify(body));
}

const safeHeaders = {
  'content-type': 'application/json; charset=utf-8',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
  'content-security-policy':
    "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; media-src 'self' blob:; worker-src 'self' blob:; connect-src 'self'; frame-ancestors 'none'; base-uri 'none'; object-src 'none'",
};

function isFinished(body: unknown): body is string | Uint8Array {
  return typeof body === 'string' || body instanceof Uint8Array;
}

/** Saves bytes on the user's disk. */
export function download(name: string, bytes: string | Uint8Array | Readable): Reply {
  return new Reply(200, bytes, {
    'content-type': 'application/octet-stream',
    'content-disposition': dispose('attachment', name),
  });
}

/** A file as it is, however large: shown in the page when it asks with `?view`, else downloaded. */
export async function fileResponse(
  url: URL,
  { name, file }: { name: string; file: string },
): Promise<Reply> {
  const start = await readStart(file);
  const bytes = createReadStream(file);
  const type = url.searchParams.has('view') && findShownType(name, start);
  if (!type) return download(basename(name), bytes);
  return new Reply(200, bytes, { 'content-type': type, ...(type === pdf && framed(name)) });
}

const pdf = 'application/pdf';

function findShownType(name: string, start: string): string | undefined {
  if (start.startsWith('%PDF-')) return pdf;
  if (start === '\x89PNG\r\n\x1a\n') return 'image/png';
  return shownTypes[extname(name).toLowerCase()];
}

/** SVG is not among them: it can hold scripts. */
const shownTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.m4a': 'audio/mp4',
  '.flac': 'audio/flac',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
};

/** The page shows a PDF in a frame. */
function framed(name: string): Record<string, string> {
  return {
    'content-disposition': dispose('inline', basename(name)),
    'content-security-policy': "frame-ancestors 'self'; base-uri 'none'",
  };
}

function dispose(kind: 'attachment' | 'inline', name: string): string {
  return `${kind}; filename*=UTF-8''${encodeURIComponent(name.toWellFormed())}`;
}

/** The first bytes, by which a file tells its kind; each is one character. */
async function readStart(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(8), { position: 0 });
    return buffer.toString('latin1', 0, bytesRead);
  } finally {
    await handle.close();
  }
}
