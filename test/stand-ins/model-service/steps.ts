import type { IncomingHttpHeaders } from 'node:http';

/** One thing that the model does in a reply. */
export type ModelStep =
  | { readonly kind: 'text'; readonly pieces: readonly string[]; readonly phase?: string }
  | { readonly kind: 'reasoning'; readonly pieces: readonly string[] }
  | { readonly kind: 'call'; readonly tool: string; readonly input: unknown }
  /** Runs a command with whatever tool for it the agent offers. */
  | { readonly kind: 'shell'; readonly command: string }
  | { readonly kind: 'pause'; readonly ms: number }
  /** Written as it stands, between the events. */
  | { readonly kind: 'raw'; readonly text: string }
  /** Answered in place of a reply. */
  | { readonly kind: 'refuse'; readonly status: number; readonly body: string }
  /** The connection ends in the middle of the reply. */
  | { readonly kind: 'break' };

export const says = (...pieces: string[]): ModelStep => ({ kind: 'text', pieces });
/** Says something that is not yet the answer, and says so. */
export const remarks = (...pieces: string[]): ModelStep => {
  return { kind: 'text', pieces, phase: 'commentary' };
};
export const thinks = (...pieces: string[]): ModelStep => ({ kind: 'reasoning', pieces });
/**
 * Tools of a server are named with it: `mcp__canvas__create_card`. In the Responses form, the input may
 * be a function of the request's body, which holds what earlier calls gave back.
 */
export const calls = (tool: string, input: unknown): ModelStep => ({ kind: 'call', tool, input });
export const runs = (command: string): ModelStep => ({ kind: 'shell', command });
export const pauses = (ms: number): ModelStep => ({ kind: 'pause', ms });
export const writes = (text: string): ModelStep => ({ kind: 'raw', text });
export const refuses = (status: number, body: unknown): ModelStep => ({
  kind: 'refuse',
  status,
  body: typeof body === 'string' ? body : JSON.stringify(body),
});
export const breaksOff: ModelStep = { kind: 'break' };

export interface ModelRequest {
  readonly method: string;
  readonly path: string;
  readonly headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: a test looks into it as it likes
  readonly body: any;
  /** Whether the client went away before the reply was complete. */
  isAbandoned: boolean;
}

/** How a reply looks on the wire: what is written for each step, and at the end. */
export interface ReplyForm {
  step(step: ModelStep, request: ModelRequest): Iterable<string>;
  end(): Iterable<string>;
}
