/** What an agent said and did in one turn; `timeline` puts messages and activities in order. */
export interface TranscriptView {
  readonly messages: readonly unknown[];
  readonly activities?: readonly unknown[];
  readonly timeline: readonly unknown[];
  readonly [member: string]: unknown;
}

/** The work of another agent within a turn, and where in the timeline it began. */
export interface SubagentEntry {
  readonly thread: string;
  readonly at?: number;
  readonly codename?: string;
  readonly kind?: string;
  readonly status?: string;
  readonly view?: TranscriptView;
  readonly [member: string]: unknown;
}

/** What agent runtime and conversation engine know of logs: they hand it in. */
export interface TranscriptTools {
  /** The view of a log of transcript events; a line that is none is passed over. */
  readTranscript(log: string): TranscriptView;
  withMessagePhases(view: TranscriptView, phases: unknown): TranscriptView;
  /** The view of a subagent's own session log. */
  subagentView(log: string): TranscriptView;
  withSubagents(
    view: TranscriptView,
    entries: readonly SubagentEntry[],
    options: { readonly ended: boolean },
  ): TranscriptView;
  /** Always the same name for a thread, and none of those in use (in lower case). */
  deterministicScholarCodename(thread: string, used: ReadonlySet<string>): string;
}
