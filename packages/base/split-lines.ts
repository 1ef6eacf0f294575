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
    const lines = (rest + decoder.decode(chunk, { stream: true })).split(separator);
    rest = lines.pop() as string;
    yield* lines;
  }
  rest += decoder.decode();
  if (rest) yield rest;
}
