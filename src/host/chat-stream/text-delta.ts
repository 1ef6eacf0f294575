/*
 * Decides whether a page can catch up on a run by appending text, and cuts out that text.
 * `canSendTextDelta` has to be asked first: `textDelta` slices at the old lengths without
 * comparing what comes before them.
 */
import { isDeepStrictEqual } from 'node:util';
import type { RunDelta } from '#api/state';
import type { RunView } from '#rules/presentation/run-view';
import type { Activity, TranscriptMessage } from '#rules/presentation/transcript-view';

/** What a page that has `previous` still lacks; only when `canSendTextDelta` allows it. */
export function textDelta(previous: RunView, next: RunView): Omit<RunDelta, 'type' | 'directory'> {
  const { id: msgId = '', text = '' } = next.messages.at(-1) ?? {};
  // The lengths say where the page's copy ends: from 'Yes' to 'Yes, it' the base is 3 and ', it'
  // is appended.
  const baseMsgLen = previous.messages.at(-1)?.text.length ?? 0;
  const baseSummaryLen = previous.summary.length;
  return {
    id: next.id,
    msgId,
    baseMsgLen,
    baseSummaryLen,
    msgAppend: text.slice(baseMsgLen),
    summaryAppend: next.summary.slice(baseSummaryLen),
    lastEventAt: next.lastEventAt,
  };
}

/** Whether all that has changed is text at the end of the last message and of the summary. */
export function canSendTextDelta(
  previous: RunView | undefined,
  next: RunView,
): previous is RunView {
  if (!previous || !(next.status === 'running' || next.status === 'cancelling')) return false;
  return (
    wholes.every((name) => isDeepStrictEqual(previous[name], next[name])) &&
    lists.every((name) => countOf(previous[name]) === countOf(next[name])) &&
    previous.activities.every((activity, index) => isSame(activity, next.activities[index])) &&
    hasMoreText(previous.messages.at(-1), next.messages.at(-1)) &&
    next.summary.startsWith(previous.summary)
  );
}

/**
 * A delta carries only text and `lastEventAt`. A new field that a page must see change belongs in
 * here or in `lists`, or a delta would pass over it.
 */
const wholes = ['status', 'hostPhase', 'recoveringFromSleep', 'reconnecting', 'paperProgress'];

const lists = [
  'messages',
  'activities',
  'warnings',
  'pendingPathApprovals',
  'pendingCommandApprovals',
];

/**
 * A list that is absent counts as an empty one, so its first entry is what forces the whole run.
 */
function countOf(list: unknown): number {
  return Array.isArray(list) ? list.length : 0;
}

/**
 * Activities are matched by position. Their counts were found equal before, so going through the
 * earlier ones covers the later ones too.
 */
function isSame(before: Activity, after: Activity | undefined): boolean {
  return ['id', 'status', 'text'].every((name) => before[name] === after?.[name]);
}

/**
 * The message must have grown: a run in which only the summary did is sent whole.
 */
function hasMoreText(before?: TranscriptMessage, after?: TranscriptMessage): boolean {
  if (!before || before.id !== after?.id) return false;
  return after.text.length > before.text.length && after.text.startsWith(before.text);
}
