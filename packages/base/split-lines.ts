/**
 * The lines of a byte stream, without their separator; a last line needs none.
 * A character cut in two by a chunk border comes out whole.
 */
export async function* splitLines(
  chunks: AsyncIterable<Uint8Array>,
  separator = '\n',
): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of chunks) {
    const text = decoder.decode(chunk, { stream: true });
    rest += text;
    if (!text.includes(separator)) continue; // a long line is not searched again with every piece
    const lines = rest.split(separator);
    rest = lines.pop() as string;
    yield* lines;
  }
  rest += decoder.decode();
  if (rest) yield rest;
}
