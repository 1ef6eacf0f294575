import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { codexHome } from '#agent/codex/program';
import { findRollout } from '#agent/subagents';
import { isObject } from '#base/is-object';
import { splitLines } from '#base/split-lines';
import type { Environment } from '#config/user-paths';
import type { TranscriptMessage, TranscriptView } from '#rules/presentation/transcript-view';
import type { Transcript } from './transcript.ts';

/** What each message was meant as, by its id. */
export type MessagePhases = Readonly<Record<string, string>>;

const knownPhases: ReadonlySet<unknown> = new Set(['commentary', 'partial_answer', 'final_answer']);

export interface PhaseSources {
  readonly environment: Environment;
  /** When the turn began. */
  readonly startedAt?: string | null;
  /** Where the turn begins in the log of its thread. */
  readonly initialOffset?: number;
  readonly sessionsDirectory?: string;
}

/**
 * Finds out from Codex's own log of a thread which messages of a turn were remarks and which the
 * answer, where its events did not say. Null when there is nothing to learn.
 */
export async function readCodexMessagePhases(
  transcript: Pick<Transcript, 'threadId' | 'messages'>,
  { environment, startedAt, initialOffset = 0, sessionsDirectory }: PhaseSources,
): Promise<MessagePhases | null> {
  const { threadId: thread } = transcript;
  const messages = transcript.messages.filter(({ text }) => text);
  if (!thread || messages.every(({ phase }) => phase)) return null;
  const sessions = sessionsDirectory ?? join(codexHome(environment), 'sessions');
  try {
    const log = await findRollout(sessions, thread, { startedAt });
    if (!log) return null;
    return matchPhases(messages, await readMessages(log, { thread, start: initialOffset }));
  } catch {
    return null; // the messages stay as they are
  }
}

/** Gives messages that have no phase the one that was found for them. */
export function withMessagePhases<View extends Pick<TranscriptView, 'messages'>>(
  view: View,
  phases: unknown,
): View {
  if (!isObject(phases)) return view;
  const messages = view.messages.map((message) => {
    const phase = phases[message.id];
    return !message.phase && isKnown(phase) ? { ...message, phase } : message;
  });
  return { ...view, messages };
}

function isKnown(phase: unknown): phase is string {
  return knownPhases.has(phase);
}

interface LoggedMessage {
  /** Null for one of another thread, which no message equals. */
  readonly text: string | null;
  readonly phase: unknown;
}

/** What the agent said in a thread. */
async function readMessages(
  log: string,
  { thread, start }: { thread: string; start: number },
): Promise<LoggedMessage[]> {
  const messages: LoggedMessage[] = [];
  let current = start > 0 ? thread : null; // else the first line names it
  for await (const line of splitLines(createReadStream(log, { start }))) {
    if (!line) continue;
    const { type, payload } = JSON.parse(line);
    if (type === 'session_meta') current = payload.id;
    const text = type === 'response_item' && spokenText(payload);
    if (text) messages.push({ text: current === thread ? text : null, phase: payload.phase });
  }
  return messages;
}

interface ResponseItem {
  readonly type: string;
  readonly role?: string;
  readonly content: readonly { readonly type: string; readonly text: string }[];
}

function spokenText({ type, role, content }: ResponseItem): string {
  if (type !== 'message' || role !== 'assistant') return '';
  return content.map((part) => (part.type === 'output_text' ? part.text : '')).join('');
}

/** The log has other ids, so it must hold the very same messages, one by one. */
function matchPhases(
  messages: readonly TranscriptMessage[],
  logged: readonly LoggedMessage[],
): MessagePhases | null {
  if (logged.length !== messages.length) return null;
  const phases: Record<string, string> = {};
  for (const [index, { id, text, phase }] of messages.entries()) {
    const found = logged[index] as LoggedMessage;
    if (found.text !== text) return null;
    if (!isKnown(found.phase)) continue;
    if (phase && phase !== found.phase) return null;
    if (!phase) phases[id] = found.phase;
  }
  return Object.keys(phases).length > 0 ? phases : null;
}
