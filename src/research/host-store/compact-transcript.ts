import { cutText } from '#base/cut-text';
import { isObject } from '#base/is-object';
import type { TranscriptView } from './transcript-tools.ts';

/** A transcript that travels with its turn: the newest of it, in short. The logs hold it whole. */
export function compactTranscriptView(view: unknown): TranscriptView {
  if (!isObject(view)) return { messages: [], activities: [], timeline: [] };
  const { timeline, messages, tools, reasoning, activities, subagents } = view;
  return {
    timeline: shortenList(timeline),
    messages: shortenList(messages),
    tools: shortenList(tools),
    reasoning: shortenList(reasoning),
    ...(isFilled(activities) && { activities: shortenList(activities) }),
    ...(isFilled(subagents) && { subagents: subagents.map(shorten) }),
  };
}

const itemLimit = 600;

function isFilled(list: unknown): list is unknown[] {
  return Array.isArray(list) && list.length > 0;
}

function shortenList(list: unknown): unknown[] {
  return Array.isArray(list) ? list.slice(-itemLimit).map(shorten) : [];
}

/** At every depth, for what a tool replies may be a tree of texts and lists of any length. */
function shorten(value: unknown): unknown {
  if (typeof value === 'string') return trimLongString(value.toWellFormed());
  if (Array.isArray(value)) return shortenList(value);
  if (!isObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, shorten(member)]));
}

/** The beginning and the end of a long text, without halving a character. */
function trimLongString(text: string): string {
  if (text.length <= 12_000) return text;
  const end = text.slice(-3000).replace(/^[\udc00-\udfff]/, '');
  return `${cutText(text, 9000)}\n...[长输出已折叠，完整日志见本机运行日志]...\n${end}`;
}
