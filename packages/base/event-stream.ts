/** The frames of a stream of server-sent events as they stand; the last needs no blank line. */
export async function* events(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const splitter = createFrameSplitter();
  for await (const chunk of body) yield* splitter.take(chunk);
  const last = splitter.finish();
  if (last.trim()) yield last;
}

/** The same for whoever is handed the stream piece by piece. */
export function createFrameSplitter() {
  const decoder = new TextDecoder();
  let start = ''; // of the frame under way: a long one is not searched again with every piece
  let end = ''; // its last characters, which can be half of a blank line
  return {
    /** How many characters wait for the end of their frame. */
    get pending(): number {
      return start.length + end.length;
    },
    /** The frames that this piece completes. */
    take(chunk: Uint8Array): string[] {
      const frames = (end + decoder.decode(chunk, { stream: true })).split(/\r?\n\r?\n/);
      const rest = frames.pop() as string;
      if (frames.length > 0) {
        frames[0] = start + frames[0];
        start = '';
      }
      start += rest.slice(0, -3);
      end = rest.slice(-3);
      return frames;
    },
    /** What is left when the stream ends. */
    finish(): string {
      return start + end + decoder.decode();
    },
  };
}

/** A frame without data is either of the protocol, a comment for example, or of something else. */
export function eventFrame(frame: string): { data: string; isUnexpected: boolean } {
  const lines = frame.split(/\r?\n/);
  const data = lines
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice(line[5] === ' ' ? 6 : 5))
    .join('\n');
  return { data, isUnexpected: !data && !lines.every(isEventLine) };
}

function isEventLine(line: string): boolean {
  return /^(?:\s*$|:|(?:event|data|id|retry)(?::|$))/.test(line);
}
