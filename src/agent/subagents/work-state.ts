/*
 * Derives the state of a subagent from the records of its session, one at a time. `nextState`
 * keeps nothing itself: the caller begins with `atWork`, holds the result and passes the records
 * in the order of the log.
 */
import type { SessionRecord } from './session-record.ts';

export interface WorkState {
  readonly status: 'running' | 'completed' | 'failed' | 'stopped';
  readonly error: string | null;
  readonly finishedAt: string | null;
}

export const atWork: WorkState = { status: 'running', error: null, finishedAt: null };

/** How a subagent fares after this record. One that has ended may be given more to do. */
export function nextState(
  state: WorkState,
  { type, payload, timestamp: finishedAt }: SessionRecord,
): WorkState {
  // For a record that is no event this switches on `false`, which matches no case.
  switch (type === 'event_msg' && payload.type) {
    case 'task_started':
      return atWork;
    case 'task_complete': {
      // An error from an earlier `error` event outlasts a completion that names none, so the
      // status is still `failed`; only `task_started` clears it.
      const error = payload.error ? payload.error.message || failedText : state.error;
      return { status: error ? 'failed' : 'completed', error, finishedAt };
    }
    case 'turn_aborted':
      return { ...state, status: 'stopped', finishedAt };
    case 'error':
      return { status: 'failed', error: payload.message || failedText, finishedAt };
    default:
      return state;
  }
}

const failedText = '子任务失败。';
