/*
 * Turns the flags of a handle, the end of its process and a failure of the host into the status
 * and error of the result. describeOutcome asks in a fixed order: for surviving processes, then
 * for a failure of the host, then decideStatus for the status and describeLimit for the words to
 * it. Only a failure found in this last step gets a text of last resort and the diagnosis of the
 * model.
 */
import type { AgentHandle, AgentRunResult } from '#agent/agent-run';
import { takeChatResponsePreview } from '#agent/chat-bridge';
import { wakeRecoveryErrorText } from '#agent/run-monitor';
import type { Transcript } from '#agent/transcript/transcript';
import { codeOf, messageOf } from '#base/failure';
import type { ProcessEnd } from './agent-process.ts';
import type { Run } from './run.ts';

type Status = AgentRunResult['status'];
type Outcome = Pick<AgentRunResult, 'status' | 'error'> & Partial<AgentRunResult>;

interface Ending {
  readonly end: ProcessEnd;
  /** What failed on the host's own side. */
  readonly problem: unknown;
  readonly timeoutMinutes?: number | null | undefined;
}

/** What became of a run of Codex whose program has ended. */
export function describeOutcome(
  { handle, agent }: Run,
  { end, problem, timeoutMinutes }: Ending,
): Outcome {
  // Comes first, so that even a cancelled run counts as failed when processes are left over. An
  // empty list has the length 0 and is passed over.
  if (handle.processAudit?.survivors?.length) return { status: 'failed', error: survivorsText };
  if (problem) {
    return { status: handle.cancelled ? 'cancelled' : 'failed', error: describeProblem(problem) };
  }
  const { exitCode, signal } = end;
  const status = decideStatus(handle, { hasExited: exitCode === 0 || agent.isLeaving });
  const limit = describeLimit(handle, { status, timeoutMinutes });
  if (status !== 'failed') return { status, error: limit };
  const unexplained = `Agent 未正常完成（退出码 ${exitCode ?? signal}）。请查看原始日志。`;
  // The limit goes before the agent's own error, and the exit code is named only when both are
  // null or undefined; the signal stands in for a code that is null.
  const error = limit ?? handle.transcript.agentError ?? unexplained;
  return { status, error, ...takeDiagnosis(handle.transcript) };
}

/** `hasExited`: the program ended by itself, as it should. */
export function decideStatus(handle: AgentHandle, { hasExited }: { hasExited: boolean }): Status {
  // The order decides when several flags are set: a run that exceeded its limit has failed even if
  // it was cancelled too, and a cancelled one stays cancelled even if its time was over.
  if (handle.exceeded) return 'failed';
  if (handle.cancelled) return 'cancelled';
  if (handle.timedOut) return 'timed-out';
  const wasGivenUp = handle.reconnectExhausted || handle.wakeRecoveryTimedOut;
  // An orderly exit is not enough, as the turn must have been completed too.
  return hasExited && handle.transcript.turnCompleted && !wasGivenUp ? 'completed' : 'failed';
}

/** Which limit the host ended the run for, in words for the user. */
export function describeLimit(
  handle: AgentHandle,
  { status, timeoutMinutes }: { status: Status; timeoutMinutes?: number | null | undefined },
): string | null {
  if (handle.exceeded) return handle.exceeded.reason;
  // Does not depend on the status, so a cancelled run carries this text as well if its recovery
  // had timed out.
  if (handle.wakeRecoveryTimedOut) {
    return wakeRecoveryErrorText(handle.runClock.tick().lastSleepDurationMs);
  }
  if (status !== 'timed-out') return null;
  return `达到任务书声明的 ${timeoutMinutes} 分钟时限，已停止进程并保留现场。`;
}

export const survivorsText = '部分子进程未能停止，现场保留，请查看进程记录。';

function describeProblem(problem: unknown): string {
  // `Object` makes an empty object of null or undefined, so that taking `syscall` out of it does
  // not throw.
  const { syscall } = Object(problem);
  // ENOENT also comes from files that are missing, so the failed call must have been the start of
  // a process.
  const isMissing = codeOf(problem) === 'ENOENT' && /^spawn/.test(syscall);
  return isMissing ? '没有找到 Codex CLI。请安装或设置 SYLVENT_CODEX。' : messageOf(problem);
}

function takeDiagnosis({ modelDiagnostic }: Transcript): Partial<AgentRunResult> {
  if (!modelDiagnostic) return {};
  const { previewId, ...diagnosis } = modelDiagnostic;
  const preview = previewId && takeChatResponsePreview(previewId);
  return { modelDiagnostic: diagnosis, ...(preview && { modelResponsePreview: preview }) };
}
