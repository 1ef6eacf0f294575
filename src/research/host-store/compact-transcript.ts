import { isObject } from '#base/is-object';
import { shorten } from '#rules/presentation/shorten';

/** A transcript as it is stored with its turn; other versions have put more into it. */
export interface CompactTranscript {
  readonly timeline: readonly unknown[];
  readonly messages: readonly unknown[];
  readonly tools?: readonly unknown[];
  readonly reasoning?: readonly unknown[];
  readonly activities?: readonly unknown[];
  readonly subagents?: readonly unknown[];
}

/** A transcript that travels with its turn: the newest of it, in short. The logs hold it whole. */
export function compactTranscriptView(view: unknown): CompactTranscript {
  if (!isObject(view)) return { messages: [], activities: [], timeline: [] };
  const { timeline, messages, tools, reasoning, activities, subagents } = view;
  return {
    timeline: shortenList(timeline),
    messages: shortenList(messages),
    tools: shortenList(tools),
    reasoning: shortenList(reasoning),
    ...(isFilled(activities) && { activities: shortenList(activities) }),
    ...(isFilled(subagents) && { subagents: subagents.map((subagent) => shorten(subagent)) }),
  };
}

function isFilled(list: unknown): list is unknown[] {
  return Array.isArray(list) && list.length > 0;
}

function shortenList(list: unknown): unknown[] {
  return Array.isArray(list) ? shorten(list) : [];
}
