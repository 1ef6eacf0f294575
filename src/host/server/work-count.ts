import type { ProjectSpace } from '#host/services';
import { isActiveRun } from '#rules/presentation/run-view';

/** How much goes on in a project, for whoever wants to close it. */
export interface WorkCount {
  readonly busy: boolean;
  readonly chatCount: number;
  readonly experimentCount: number;
  readonly totalCount: number;
  /** Tasks that another device asked for. */
  readonly remoteTaskCount?: number;
}

type Space = Partial<Pick<ProjectSpace, 'conversation' | 'executions'>>;

/** What runs now. */
export function countLiveWork({ conversation, executions }: Space): WorkCount {
  return count(conversation?.activeRuns.size ?? 0, executions?.active ? 1 : 0);
}

/** With what waits for its turn. */
export async function countActiveWork({ conversation, executions }: Space): Promise<WorkCount> {
  const waiting = (await conversation?.waiting()) ?? [];
  const experiments = await executions?.list({ includeArchived: true }).catch(() => []);
  const active = (experiments ?? []).filter(({ attempts }) => attempts.some(isActiveRun));
  return count((conversation?.activeRuns.size ?? 0) + waiting.length, active.length);
}

/** A remote task does its work in a chat or an experiment, which is counted already. */
export function addRemoteTasks(work: WorkCount, remoteTaskCount: number): WorkCount {
  return {
    ...work,
    busy: work.busy || remoteTaskCount > 0,
    totalCount: Math.max(work.totalCount, remoteTaskCount),
    remoteTaskCount,
  };
}

function count(chatCount: number, experimentCount: number): WorkCount {
  const totalCount = chatCount + experimentCount;
  return { busy: totalCount > 0, chatCount, experimentCount, totalCount };
}
