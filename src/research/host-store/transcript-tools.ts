import type { TranscriptView } from '#rules/presentation/transcript-view';

/** The work of another agent within a turn, and where in the timeline it began. */
export interface SubagentEntry {
  readonly thread: string;
  readonly at?: number;
  readonly path?: string | null;
  readonly nickname?: string | null;
  readonly codename?: string;
  /** Of the host's own helpers: `manuscript` or `chart`. */
  readonly kind?: string;
  readonly status?: string;
  readonly task?: string | null;
  readonly startedAt?: string | null;
  readonly finishedAt?: string | null;
  readonly summary?: string | null;
  readonly error?: string | null;
  readonly view?: TranscriptView | null;
}

/** What agent runtime and conversation engine know of logs: they hand it in. */
export interface TranscriptTools {
  /** The view of a log of transcript events; a line that is none is passed over. */
  readTranscript(log: Uint8Array): Promise<TranscriptView>;
  withMessagePhases(view: TranscriptView, phases: unknown): TranscriptView;
  /** The view of a subagent's own session log. */
  subagentView(log: Uint8Array): Promise<TranscriptView>;
  withSubagents(
    view: TranscriptView,
    entries: readonly SubagentEntry[],
    options: { readonly ended: boolean },
  ): TranscriptView;
  /** Always the same name for a thread, and none of those in use. */
  deterministicScholarCodename(thread: string, used: ReadonlySet<string>): string;
}
