/** Tells what a chat service thought from what others did, which the agent keeps sealed. */
const reasoningPrefix = 'sylvent:';

/** The agent keeps a reasoning item as it is and sends it along with the next request. */
export function packReasoning(text: string): string {
  return reasoningPrefix + Buffer.from(text).toString('base64');
}

/** Empty for the reasoning of another service. */
export function unpackReasoning(packed: string | null | undefined): string {
  return packed?.startsWith(reasoningPrefix)
    ? Buffer.from(packed.slice(reasoningPrefix.length), 'base64').toString()
    : '';
}
