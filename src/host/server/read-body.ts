import type { IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { failure } from '#base/failure';
import { parseObject } from '#base/parse-object';

/** What a page sends is one JSON object, however long. */
export async function readJson(
  request: IncomingMessage,
): Promise<Readonly<Record<string, unknown>>> {
  const body = parseObject(await text(request));
  if (!body) throw new SyntaxError('请求内容需要是一个 JSON 对象。'); // our pages send nothing else
  return body;
}

/** The body as it is, up to a limit. */
export async function readBody(
  request: IncomingMessage,
  maxBytes = 4 * 1024 * 1024,
): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  // The connection stays open: the refusal goes back through it
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > maxBytes) {
      request.resume();
      throw failure('E_INPUT', '请求体超过限制。', { status: 413 });
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}
