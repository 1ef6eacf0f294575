import type { TranscriptView } from './transcript-view.ts';

export type RunStatus =
  | 'queued'
  | 'running'
  | 'cancelling'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'interrupted'
  | 'timed-out'
  | 'needs_review';

/** One message to an agent and what became of it, as pages show it. */
export interface RunView extends TranscriptView {
  readonly id: string;
  readonly conversation: string;
  readonly status: RunStatus;
  readonly createdAt: string;
  /** Of the answer. */
  readonly summary: string;
  readonly lastEventAt?: string | null;
  readonly warnings?: readonly string[];
  readonly pendingPathApprovals?: readonly unknown[];
  readonly pendingCommandApprovals?: readonly unknown[];
  readonly hostPhase?: object;
  readonly recoveringFromSleep?: object;
  readonly paperProgress?: object | null;
  readonly [detail: string]: unknown;
}

/** Whether a run may still change. */
export function isActiveRun({ status }: Pick<RunView, 'status'>): boolean {
  return status === 'queued' || status === 'running' || status === 'cancelling';
}
