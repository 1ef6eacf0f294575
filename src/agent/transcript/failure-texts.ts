import { anyOf } from '#base/any-of';
import { formatProviderJsonError } from '#rules/presentation/provider-errors';

/** How the agent program says that it tries to reach its model again. */
export interface ReconnectNotice {
  readonly waitingForNetwork: boolean;
  /** Which of how many tries, where it counts them. */
  readonly attempt: number | null;
  readonly max: number | null;
  readonly detail: string | null;
}

/** Reads `Reconnecting... 2/5 (cause)` and `Reconnecting... waiting for network`. */
export function parseReconnecting(message: unknown): ReconnectNotice | null {
  const [notice, attempt, max, detail] =
    /^Reconnecting\.{3}\s*(?:waiting for network|(\d+)\/(\d+))(?:\s*\((.*)\))?\s*$/is.exec(
      typeof message === 'string' ? message : '',
    ) ?? [];
  if (!notice) return null;
  return {
    waitingForNetwork: !attempt,
    attempt: attempt ? Number(attempt) : null,
    max: max ? Number(max) : null,
    detail: detail?.trim() || null,
  };
}

/** What the user reads of a failure: advice where there is any, else the agent's own words. */
export function agentErrorText(message: string | null | undefined): string {
  if (!message) return 'Agent 任务失败。';
  if (/workspace routing discovery (?:timed out|failed)/.test(message)) {
    return '无法连接 ChatGPT 服务：账号工作区查询未能完成。请检查网络与代理设置后重试。';
  }
  return formatProviderJsonError(message) ?? connectionErrorText(message) ?? message;
}

/** Whether the same call may well succeed a little later. */
export function isTransientNetworkError(message: unknown): boolean {
  return typeof message === 'string' && !permanent.test(message) && transient.test(message);
}

function connectionErrorText(message: string): string | null {
  const notice = parseReconnecting(message);
  if (notice) {
    const cause = notice.detail?.replace(/^Connection failed:/i, '').trim();
    return `模型连接中断，多次重试仍未恢复${cause ? `（${cause}）` : ''}。请检查模型服务或网络后重试。`;
  }
  const find = (pattern: RegExp) => pattern.exec(message)?.[1]?.trim();
  const status =
    find(/^exceeded retry limit,\s*last status:\s*(\S.*)$/i) ??
    find(/^unexpected status\s+((?:429|5\d\d)\b[^:\r\n]*)/i);
  if (status) {
    return `模型接口连续报错，重试仍未恢复（HTTP ${status}）。请检查模型服务状态或额度后重试。`;
  }
  const interruption = find(/^stream disconnected before completion:\s*(\S.*)$/i);
  if (interruption) {
    return `模型回复中途断开，重试仍未恢复（${interruption}）。请检查模型服务或网络后重试。`;
  }
  const cause = find(/^Connection failed:\s*(\S.*)$/i);
  return cause ? `无法连接模型服务（${cause}）。请检查接口地址与网络后重试。` : null;
}

const permanent = anyOf(
  ...[
    '401',
    '403',
    'invalid_api_key',
    'authentication_error',
    'permission_error',
    'insufficient_quota',
    'quota[_\\s]+exceeded',
    'billing_hard_limit',
    'context_length_exceeded',
    'prompt is too long',
    'invalid_request_error',
  ].map((words) => `\\b${words}\\b`),
);

/** The last three are the advice above: stored errors are asked about as well. */
const transient = anyOf(
  'unexpected EOF',
  'stream reading error',
  'stream disconnected before completion',
  'Connection failed',
  'error sending request',
  'ECONNRESET|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ENETUNREACH|EHOSTUNREACH|EPIPE',
  'socket hang up',
  'fetch failed',
  'network is unreachable',
  'dial tcp',
  'TLS handshake timeout',
  'Client\\.Timeout exceeded',
  'overloaded_error',
  'no healthy upstream',
  '(?:\\b|HTTP|status)50[234]\\b',
  '模型连接中断',
  '模型回复中途断开',
  '无法连接模型服务',
);
