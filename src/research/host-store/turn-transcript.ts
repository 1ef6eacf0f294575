/*
 * Builds the view of what happened in a turn from the best source there is. A given timeline is
 * returned as it is; otherwise the turn's log is read with the handed-in tools, and the parts of
 * other agents are added from their own logs. Without tools or a stored log, the bare activities
 * have to do.
 */
import type { ObjectStore } from '#core/object-store';
import type { Activity, TranscriptView } from '#rules/presentation/transcript-view';
import { readStored } from './document-files.ts';
import type { SubagentEntry, TranscriptTools } from './transcript-tools.ts';

/** Another agent's part in a turn, with the log of what it did. */
export interface SubRun {
  readonly thread?: string;
  readonly path?: string;
  readonly at?: number;
  readonly codename?: string;
  readonly status?: string;
  /** The SHA-256 of its log. */
  readonly log?: string;
}

export interface LoggedTurn {
  readonly timeline?: TranscriptView;
  readonly activities?: readonly Activity[];
  readonly log?: string;
  readonly messagePhases?: unknown;
  readonly subagents?: readonly SubRun[];
  readonly manuscriptRuns?: readonly SubRun[];
  readonly chartRuns?: readonly SubRun[];
}

interface TranscriptSources {
  readonly logs: ObjectStore;
  readonly transcripts: TranscriptTools | null;
}

/** What was said and done in a turn: as it was given, else as the logs on this machine tell it. */
export async function readTranscript(
  turn: LoggedTurn,
  { logs, transcripts: tools }: TranscriptSources,
): Promise<TranscriptView> {
  const { timeline, activities = [], log, messagePhases } = turn;
  if (timeline) return timeline;
  const events = tools && (await readStored(logs, log));
  if (!tools || !events) {
    // The timeline then lists the activities in their given order, with no messages between them.
    const order = activities.map(({ id }) => ({ type: 'activity', id }) as const);
    return { messages: [], activities, timeline: order };
  }
  const view = tools.withMessagePhases(await tools.readTranscript(events), messagePhases);
  // The length of the main timeline serves as the place of a run that does not say where it began,
  // which puts it at the end.
  const subagents = await readSubagents(turn, { logs, tools, end: view.timeline.length });
  return tools.withSubagents(view, subagents, { ended: true });
}

async function readSubagents(
  { subagents = [], manuscriptRuns = [], chartRuns = [] }: LoggedTurn,
  { logs, tools, end }: { logs: ObjectStore; tools: TranscriptTools; end: number },
): Promise<SubagentEntry[]> {
  // A run's own status replaces 'completed', but kind comes last and cannot be replaced. Its
  // presence also decides below which reader the log gets.
  const own = (kind: string) => (run: SubRun) => ({ status: 'completed', ...run, kind });
  const runs = [
    ...subagents,
    ...manuscriptRuns.map(own('manuscript')),
    ...chartRuns.map(own('chart')),
  ];
  const entries: SubagentEntry[] = [];
  const used = new Set<string>();
  // The runs are taken one after another because each codename chosen depends on the names already
  // in used. Doing this in parallel could give two threads the same name.
  for (const run of runs) {
    const { thread, at = end } = run;
    if (!thread) continue;
    const codename = run.codename || tools.deterministicScholarCodename(thread, used);
    // Names are kept in lower case, so the set handed to the tools holds that form.
    used.add(codename.toLowerCase());
    const log = await readStored(logs, run.log);
    const view =
      log && (await ('kind' in run ? tools.readTranscript(log) : tools.subagentView(log)));
    // A run without a readable log still gets its entry, just without a view.
    entries.push({ ...run, thread, at, codename, ...(view && { view }) });
  }
  return entries;
}
