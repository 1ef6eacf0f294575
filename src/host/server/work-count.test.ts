import { expect, test } from 'vitest';
import type { Conversation, Executions } from '#host/services';
import { addRemoteTasks, countActiveWork, countLiveWork } from './work-count.ts';

const attempt = (status: string) => ({ id: 'x', attempts: [{ status }] });

test('what runs and what waits is counted', async () => {
  // One chat runs and two wait: 1 when counting live work, 3 when counting active work.
  const conversation = {
    activeRuns: new Map([['a', {}]]),
    waiting: async () => [{}, {}],
  } as unknown as Conversation;
  const executions = {
    active: { id: 'x' },
    // The running and the queued attempt count as active, the completed one does not, which gives
    // 2.
    list: async () => [attempt('running'), attempt('queued'), attempt('completed')],
  } as unknown as Executions;
  const space = { conversation, executions };
  const live = { busy: true, chatCount: 1, experimentCount: 1, totalCount: 2 };
  expect(countLiveWork(space)).toEqual(live);
  const active = { busy: true, chatCount: 3, experimentCount: 2, totalCount: 5 };
  expect(await countActiveWork(space)).toEqual(active);
});

test('a remote task is not counted again for the chat that does it', () => {
  const idle = countLiveWork({});
  expect(idle).toMatchObject({ busy: false, totalCount: 0 });
  expect(addRemoteTasks(idle, 1)).toMatchObject({ busy: true, totalCount: 1 });
  // Two chats and three remote tasks make 3, not 5, since the tasks may belong to those chats.
  const chats = { ...idle, busy: true, chatCount: 2, totalCount: 2 };
  expect(addRemoteTasks(chats, 3)).toMatchObject({ totalCount: 3, remoteTaskCount: 3 });
});
