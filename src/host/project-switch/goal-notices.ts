import type { AppNotice } from '#host/services';

/** A goal that a conversation works towards by itself, as far as notices tell of it. */
export interface Goal {
  readonly title: string;
  readonly progress?: {
    readonly outcome?: string | null;
    readonly summary?: string;
    readonly currentPhase?: string;
  };
}

/** What the user is told when something has happened to a goal; null when it merely goes on. */
export function goalNotice(goal: Goal | null, event: string): AppNotice | null {
  const news = endings.get(event);
  if (!goal || !news) return null;
  const { outcome = '', summary, currentPhase } = goal.progress ?? {};
  const isFalsified = event === 'completed' && outcome === 'falsified';
  return {
    kind: 'goal',
    status: isFalsified ? 'warning' : news.status,
    title: `${outcomes.get(outcome ?? '') ?? news.title}：${goal.title}`,
    message: summary || currentPhase || '',
  };
}

const endings = new Map<string, Pick<AppNotice, 'status' | 'title'>>([
  ['completed', { status: 'success', title: '目标已停止' }],
  ['stopped', { status: 'info', title: '目标已停止' }],
  ['limit_reached', { status: 'warning', title: '目标已达上限' }],
  ['paused', { status: 'warning', title: '目标已暂停，等待确认' }],
  ['failed', { status: 'error', title: '目标已停止' }],
]);

const outcomes = new Map([
  ['achieved', '目标已达成'],
  ['falsified', '目标已证伪止损'],
]);
