/*
 * Serves the built pages from disk. `readPage` turns a path into either a file of a known type
 * inside the folder or `index.html`, and adds the headers for type, caching and framing.
 * `sendPage` writes that reply out.
 */
import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, join, sep } from 'node:path';
import { Reply } from '#host/router';
import { nothingIfMissing } from '#system/nothing-if-missing';

/**
 * Writes the response itself and returns nothing, so `answerRequest` sends no second reply.
 */
export async function sendPage(response: ServerResponse, path: string): Promise<void> {
  const { status, headers, body } = await readPage(path);
  response.writeHead(status, headers).end(body);
}

/** A file of the pages; every other path is a place in the workbench, which its page finds. */
export async function readPage(path: string, folder = pageFolder): Promise<Reply> {
  // `join` resolves each `..` after decoding, so the check below sees where the path really leads.
  const asked = join(folder, decodeURIComponent(path));
  // The added separator keeps out a sibling such as `dist-old`, which also starts with `dist`. A
  // path without an extension gives an empty string, which is no key of the table.
  const isPageFile = asked.startsWith(folder + sep) && extname(asked) in pageTypes;
  const file = isPageFile ? asked : join(folder, 'index.html');
  const bytes = await readFile(file).catch(nothingIfMissing);
  if (!bytes) {
    return new Reply(503, '工作台页面还没有构建。', {
      'content-type': 'text/plain; charset=utf-8',
    });
  }
  // Looks only at the part below the folder; an `assets` directory further up must not make
  // `index.html` immutable.
  const isNamedByContent = file.slice(folder.length).split(sep).includes('assets');
  return new Reply(200, bytes, {
    'content-type': pageTypes[extname(file)] as string,
    'cache-control': isNamedByContent ? 'public, max-age=31536000, immutable' : 'no-cache',
    'content-security-policy': "frame-ancestors 'self'", // no website gets clicks meant for itself
  });
}

/** Where the pages are once they are built. */
const pageFolder = join(import.meta.dirname, '../../../dist');

/**
 * Decides what may be served as well as its type: a file whose extension is missing here, such as
 * `.map`, is answered with `index.html`.
 */
const pageTypes: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
};
