/** What an agent said and did in one turn; `timeline` puts messages and activities in order. */
export interface TranscriptView {
  readonly messages: readonly TranscriptMessage[];
  readonly activities: readonly Activity[];
  readonly timeline: readonly TimelineEntry[];
  /** Only while the agent tries to reach its model again. */
  readonly reconnecting?: ReconnectState;
}

export interface TranscriptMessage {
  readonly id: string;
  readonly text: string;
  /** `commentary` is said while working, and no part of the answer. */
  readonly phase?: string | null;
  readonly createdAt?: string;
}

/** Whatever else an agent does: it runs a command, calls a tool, thinks. Each kind has members of its own. */
export interface Activity {
  readonly id: string;
  readonly type?: string;
  readonly status?: string;
  /** The event that told of it last. */
  readonly event?: string;
  readonly [member: string]: unknown;
}

export interface TimelineEntry {
  readonly type: 'message' | 'activity';
  readonly id: string;
}

export interface ReconnectState {
  readonly attempt: number;
  /** Null when nothing limits them. */
  readonly max: number | null;
  readonly waitingForNetwork: boolean;
  readonly updatedAt?: string;
}
