/*
 * Merges the work of subagents into the transcript view of a turn. Each entry becomes one
 * activity, in which the entry's own facts go before those read from its log, and one timeline
 * item that points to it by an id made from the thread. The messages and activities of a subagent
 * stay nested in its activity, so `findActivity` looks one level down. The view that is passed in
 * is left unchanged.
 */
import type { SubagentEntry } from '#research/host-store';
import type { Activity, TimelineEntry, TranscriptView } from '#rules/presentation/transcript-view';
import { type SubagentView, subagentName } from './subagent-log.ts';

/** Puts other agents' work into a transcript: each one's is an activity, where in the turn it began. */
export function withSubagents(
  view: TranscriptView,
  entries: readonly SubagentEntry[],
  { ended = false } = {},
): TranscriptView {
  if (entries.length === 0) return view;
  const end = view.timeline.length;
  // `at` is the number of timeline items that come before the subagent. In a timeline of 3, 1 puts
  // it between the first and the second, while 7 or a missing `at` gives 3, which is the end.
  // Entries with the same place keep their order.
  const places = Map.groupBy(entries, ({ at = end }) => Math.min(at, end));
  const begun = (place: number): TimelineEntry[] =>
    (places.get(place) ?? []).map(({ thread }) => ({ type: 'activity', id: idOf(thread) }));
  return {
    ...view,
    activities: [...view.activities, ...entries.map((entry) => subagentActivity(entry, ended))],
    timeline: [...view.timeline.flatMap((item, place) => [...begun(place), item]), ...begun(end)],
  };
}

function subagentActivity(entry: SubagentEntry, hasEnded: boolean): Activity {
  const { thread, codename, kind } = entry;
  const view = viewOf(entry);
  // Without a status from the entry or the log the subagent counts as running, which becomes
  // `stopped` below once the turn has ended.
  const status = entry.status ?? view.status ?? 'running';
  return {
    ...view,
    id: idOf(thread),
    type: 'subagent',
    thread,
    name: codename || view.name || subagentName(),
    ...(codename && { codename, rawName: view.name }),
    ...(kind && { subagentKind: kind }),
    task: entry.task ?? view.task ?? null,
    startedAt: entry.startedAt ?? view.startedAt ?? null,
    finishedAt: entry.finishedAt ?? view.finishedAt ?? null,
    error: entry.error ?? view.error ?? null,
    status: status === 'cancelled' || (hasEnded && status === 'running') ? 'stopped' : status,
  };
}

/** Where a log is missing, or nothing was said in it, the entry tells what it knows. */
function viewOf(entry: SubagentEntry): TranscriptView & Partial<SubagentView> {
  const { thread, path, nickname, summary, finishedAt } = entry;
  const name = subagentName(path, nickname);
  const view = entry.view ?? { name, messages: [], activities: [], timeline: [] };
  // The summary stands in only where the view has no messages, so a reply that was logged is not
  // shown twice.
  if (view.messages.length > 0 || !summary) return view;
  const id = `${idOf(thread)}-reply`;
  return {
    ...view,
    messages: [{ id, text: summary, ...(finishedAt && { createdAt: finishedAt }) }],
    timeline: [...view.timeline, { type: 'message', id }],
  };
}

function idOf(thread: string): string {
  return `subagent-${thread}`;
}

/** Looks into what subagents did, too. */
export function findActivity(activities: readonly Activity[], id: string): Activity | null {
  const all = activities.flatMap((activity) => [
    activity,
    ...((activity.activities as Activity[] | undefined) ?? []),
  ]);
  return all.find((activity) => activity.id === id) ?? null;
}
