/*
 * Fixes what `mapError` makes of each kind of failure: the status, the body, the headers, and
 * whether the error log hears of it. The first table holds failures that are explained to the page
 * and not logged, the second those that are logged as well.
 */
import { expect, test } from 'vitest';
import { failure } from '#base/failure';
import type { Reply } from '#host/router';
import { mapError } from './error-map.ts';

const accountChanged: Reply['headers'] = { 'x-sylvent-account-changed': '1' };

// A status of its own counts only from 400 to 599, so the program that ended with 2 falls back to
// 400. Any 409 outside the code families also gets `connection: false`, whichever code it has.
test.each([
  ['a refused input', failure('E_INPUT', 'no'), 400, { error: 'no' }],
  ['a missing file', failure('ENOENT', 'no'), 404, { error: 'no' }],
  ['no model', failure('NO_CONNECTION', 'no'), 409, { error: 'no', connection: false }],
  ['a conflict', failure('E_X', 'no', { status: 409 }), 409, { error: 'no', connection: false }],
  ['a held lock', failure('E_LOCKED', 'no'), 400, { error: 'no' }],
  ['a failed sync', failure('E_SYNC_X', 'no'), 400, { error: 'no', code: 'E_SYNC_X' }],
  ['publishing', failure('E_PUBLISH_X', 'no'), 400, { error: 'no', code: 'E_PUBLISH_X' }],
  [
    'a model of the platform',
    failure('PLATFORM_X', 'no'),
    409,
    { error: 'no', code: 'PLATFORM_X' },
  ],
  ['a program that ended', Object.assign(new Error('no'), { status: 2 }), 400, { error: 'no' }],
  ['a text', 'no', 400, { error: 'no' }],
  [
    'an open point of a paper',
    failure('E_INPUT', 'no', { paperIssueId: '7' }),
    400,
    { error: 'no', paperIssueId: '7' },
  ],
  [
    'another region',
    failure('wrong_region', 'x', { status: 403, homeRegion: 'cn' }),
    403,
    {
      error: '这份数据属于中国大陆服务区，请切换到该区域后重试。',
      code: 'wrong_region',
      homeRegion: 'cn',
    },
  ],
  [
    'another account',
    failure('E_ACCOUNT_CHANGED', 'no', { status: 409 }),
    409,
    { error: 'no', code: 'E_ACCOUNT_CHANGED' },
    accountChanged,
  ],
])('%s is told and not logged', (_, error, status, body, headers = {}) => {
  // `toEqual` ignores classes, so a plain object can stand for a `Reply`. One made without headers
  // must still carry an empty object.
  expect(mapError(error)).toEqual({ reply: { status, body, headers }, isUnexpected: false });
});

// The first two are logged for their error class, as they have neither code nor status; the third
// is logged because its status is 500 or more.
test.each([
  ['a mistake of ours', new TypeError('x is undefined'), 400],
  ['a request that is no JSON', new SyntaxError('unexpected token'), 400],
  ['a website that failed', failure('E_SITE', 'no', { status: 502 }), 502],
])('%s goes to the error log', (_, error, status) => {
  expect(mapError(error)).toMatchObject({ reply: { status }, isUnexpected: true });
});
