/** Takes a stream of server-sent events piece by piece and gives the data of each event. */
export function createEventReader(onData: (data: string) => void) {
  const decoder = new TextDecoder();
  let buffer = '';
  return {
    /** How many characters wait for the end of their event. */
    get pending(): number {
      return buffer.length;
    },
    read(chunk: Uint8Array): void {
      const text = decoder.decode(chunk, { stream: true });
      buffer += text;
      if (!text.includes('\n')) return; // a long event is not searched again with every piece
      const frames = buffer.split(/\r?\n\r?\n/);
      buffer = frames.pop() ?? '';
      for (const frame of frames) {
        const data = frame.split(/\r?\n/).filter((line) => line.startsWith('data:'));
        if (data.length) onData(data.map((line) => line.slice(5).trimStart()).join('\n'));
      }
    },
  };
}
