/*
 * Checks by tables how failure messages are read: as reconnect notices, as text for the user, and
 * as failures that may pass by themselves. The functions meet in their results, since a text made
 * for the user can be passed in again, so some rows feed one function's output back in.
 */
import { expect, test } from 'vitest';
import { agentErrorText, isTransientNetworkError, parseReconnecting } from './failure-texts.ts';

// The detail may span lines. In the second row the letter case differs and the parentheses hold
// only a space, which counts as no detail.
test.each([
  [
    'Reconnecting... 3/5 (Connection failed: (os\nerror 1))',
    false,
    3,
    5,
    'Connection failed: (os\nerror 1)',
  ],
  ['reconnecting...WAITING FOR NETWORK ( ) ', true, null, null, null],
])('%j is a notice', (message, waitingForNetwork, attempt, max, detail) => {
  expect(parseReconnecting(message)).toEqual({ waitingForNetwork, attempt, max, detail });
});

// These fail by words after the count, by a single ellipsis character in place of three dots, by
// words in front, and by not being a string.
test.each(['Reconnecting... 3/5 soon', 'Reconnecting…', 'So: Reconnecting... 3/5', null])(
  '%j is no notice',
  (message) => {
    expect(parseReconnecting(message)).toBeNull();
  },
);

// Status 503 gets advice while 400 is passed on as it is. The last message stays too, because `.`
// in the pattern does not cross its line break.
test.each([
  ['', 'Agent 任务失败。'],
  [
    'workspace routing discovery timed out',
    '无法连接 ChatGPT 服务：账号工作区查询未能完成。请检查网络与代理设置后重试。',
  ],
  ['workspace routing discovery unauthorized', 'ChatGPT 登录已过期，请重新登录。'],
  ['not logged in', '尚未登录 ChatGPT，请先登录。'],
  ['503: {"error":{"message":"Busy"}}', '模型服务拒绝了请求：Busy'],
  [
    'Reconnecting... 5/5 (connection failed: error sending request)',
    '模型连接中断，多次重试仍未恢复（error sending request）。请检查模型服务或网络后重试。',
  ],
  [
    'Reconnecting... waiting for network',
    '模型连接中断，多次重试仍未恢复。请检查模型服务或网络后重试。',
  ],
  [
    'exceeded retry limit, last status: 429 Too Many Requests',
    '模型接口连续报错，重试仍未恢复（HTTP 429 Too Many Requests）。请检查模型服务状态或额度后重试。',
  ],
  [
    'unexpected status 503 Service Unavailable: no, url: http://127.0.0.1',
    '模型接口连续报错，重试仍未恢复（HTTP 503 Service Unavailable）。请检查模型服务状态或额度后重试。',
  ],
  ['unexpected status 400 Bad Request: no', 'unexpected status 400 Bad Request: no'],
  [
    'stream disconnected before completion: closed',
    '模型回复中途断开，重试仍未恢复（closed）。请检查模型服务或网络后重试。',
  ],
  ['Connection failed: refused', '无法连接模型服务（refused）。请检查接口地址与网络后重试。'],
  ['Connection failed: refused\nat once', 'Connection failed: refused\nat once'],
])('of %j the user reads %j, however often it is asked', (message, text) => {
  expect(agentErrorText(message)).toBe(text);
  // Advice must not match a pattern again, or it would be wrapped in further advice.
  expect(agentErrorText(text)).toBe(text);
});

// `1503` has no word boundary before its 503. In the rows with 401 and the quota a transient
// pattern matches too, but the permanent ones win.
test.each([
  ['read ECONNRESET', true],
  ['HTTP502', true],
  ['status 504 Gateway Timeout', true],
  [agentErrorText('Connection failed: refused'), true],
  ['took 1503 ms', false],
  ['stream disconnected before completion: 401', false],
  ['503, quota exceeded', false],
  ['', false],
  [null, false],
])('whether %j may pass by itself: %s', (message, isTransient) => {
  expect(isTransientNetworkError(message)).toBe(isTransient);
});
