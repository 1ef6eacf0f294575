/*
 * Collects the body of a request and undoes its compression before anything parses it. An unknown
 * coding or broken data ends in an invalid request error.
 */
import type { IncomingMessage } from 'node:http';
import { promisify } from 'node:util';
import { brotliDecompress, gunzip, inflate, zstdDecompress } from 'node:zlib';
import { invalidRequest } from './failures.ts';

/** What the agent sent, whole: neither compressed data nor characters can be read in pieces. */
export async function requestBody(request: IncomingMessage): Promise<NonSharedBuffer> {
  let body: NonSharedBuffer = Buffer.concat(await Array.fromAsync(request));
  const codings = (request.headers['content-encoding'] ?? 'identity').toLowerCase().split(',');
  // The header names codings in the order they were applied, so the last is undone first: for
  // `gzip, br`, brotli goes before gzip.
  for (const coding of codings.reverse()) {
    const decode = decoders.get(coding.trim());
    if (!decode) throw invalidRequest('不支持的请求压缩格式。', { status: 415 });
    body = await decode(body).catch((cause) => {
      throw invalidRequest('请求解压失败，请检查压缩数据。', { cause });
    });
  }
  return body;
}

/**
 * Names are matched in lower case, as the header is lowered before the lookup.
 */
const decoders = new Map<string, (data: NonSharedBuffer) => Promise<NonSharedBuffer>>([
  ['identity', async (data) => data],
  ['zstd', promisify(zstdDecompress)],
  ['gzip', promisify(gunzip)],
  ['deflate', promisify(inflate)],
  ['br', promisify(brotliDecompress)],
]);
