import { fileURLToPath } from 'node:url';
import type { ModelConnection } from '#agent/agent-run';

/** One thing that the scripted agent does in its turn. */
export type AgentStep =
  | { readonly kind: 'print' | 'leave'; readonly text: string }
  | { readonly kind: 'output'; readonly pieces: number; readonly pieceSize: number }
  | { readonly kind: 'pause'; readonly ms: number }
  | { readonly kind: 'exit'; readonly code: number };

/** Written as it stands. */
export const prints = (text: string): AgentStep => ({ kind: 'print', text });
/** A shell command in a group of its own, which the agent forgets about. */
export const leaves = (text: string): AgentStep => ({ kind: 'leave', text });
/** A command that prints so many pieces. */
export const printsOutput = (pieces: number, { pieceSize = 80 } = {}): AgentStep => {
  return { kind: 'output', pieces, pieceSize };
};
export const pauses = (ms: number): AgentStep => ({ kind: 'pause', ms });
export const exits = (code: number): AgentStep => ({ kind: 'exit', code });

/**
 * A connection to an agent that does what a test tells it to and then completes its turn: an app
 * server, or a program that takes a single prompt, repeats it, and prints events.
 */
export function scriptAgent(
  steps: readonly AgentStep[],
  { form = 'app-server' }: { form?: 'app-server' | 'single-prompt' } = {},
): ModelConnection {
  const script = new URL(`./agent-program/${form}.ts`, import.meta.url);
  return { codexPath: fileURLToPath(script), env: { AGENT_STEPS: JSON.stringify(steps) } };
}
