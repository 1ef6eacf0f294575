/*
 * Checks how a host starts and stops, in a directory that is made for each test and removed
 * afterwards. The common question is whether the project is free again, which `canOpen` answers by
 * starting another host there. The cases are a taken port, a start stopped at one of five stages,
 * a request still open at the stop, and a stop that fails.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { get, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { failure } from '#base/failure';
import { startHost } from './fixture.ts';
import type { Conversation } from './services.ts';

let directory: string;
beforeEach(async () => {
  directory = await mkdtemp(join(tmpdir(), 'server-'));
});
afterEach(() => rm(directory, { recursive: true }));

/** Whether another host can have the project now. */
async function canOpen(): Promise<boolean> {
  const host = await startHost({ directory });
  await host.stop();
  return true;
}

describe('a host', () => {
  test('whose port is taken says so, and leaves its project to others', async () => {
    // This host is not given `directory`, so only its port stands in the way of the second one.
    const other = await startHost();
    const { port } = new URL(other.url);
    await expect(startHost({ directory, environment: { SYLVENT_PORT: port } })).rejects.toThrow(
      `端口 ${port} 已被占用，可能已经开着一个工作台；可用 --port 换一个端口。`,
    );
    await other.stop();
    expect(await canOpen()).toBe(true);
  });

  test('leaves its project to others, wherever its start is stopped', async () => {
    const isStopped = failure('E_STOPPED', 'Stopped by the user');
    const stages = ['open-research', 'acquire-lock', 'init-sync', 'recover-state', 'listen'];
    for (const last of stages) {
      const stopping = new AbortController();
      // Aborts while the stage is being announced. For 'listen' that is before the port opens: the
      // server still begins to listen, and the check of the signal after it throws.
      const onStage = (stage: string) => stage === last && stopping.abort(isStopped);
      const starting = startHost({ directory, onStage, signal: stopping.signal });
      // Every round starts in the same directory, so a project still held from one round would
      // also spoil the next.
      await expect(starting).rejects.toMatchObject({ code: 'E_STOPPED' });
    }
    expect(await canOpen()).toBe(true);
  });

  test('still answers what it was asked before it was stopped', async () => {
    const host = await startHost({ directory });
    // The spy still runs the real method. It shows that the request has reached its work before
    // the host is stopped.
    const addCard = vi.spyOn(host.studio.space.research, 'addCard');
    const asked = host.ask('POST', '/api/cards', { content: 'a', position: { x: 1, y: 2 } });
    await vi.waitFor(() => expect(addCard).toHaveBeenCalled());
    await host.stop();
    expect(await asked).toMatchObject({
      status: 201,
      body: { board: { nodes: [{ x: 1, y: 2 }] } },
    });
  });

  test('stops at once, whoever listens', async () => {
    const host = await startHost({ directory });
    const conversation: Partial<Conversation> = {
      activeRuns: new Map(),
      subscribe: () => () => {},
      subscribeTitles: () => () => {},
      stop: () => Promise.reject(new Error('This one fails')),
    };
    Object.assign(host.studio.space, { conversation });
    // The response arrives while the stream is still open, so there is a listener when the host
    // stops.
    const [stream]: IncomingMessage[] = await once(
      get(new URL('/api/chat/stream', host.url)),
      'response',
    );
    const events = text(stream as IncomingMessage);
    // The failure reaches the caller, but it may not keep the rest from closing: the stream ends,
    // the port no longer answers, and the project can be opened again.
    await expect(host.stop()).rejects.toThrow('This one fails');
    expect(await events).toBe(': ok\n\n');
    await expect(fetch(host.url)).rejects.toThrow();
    expect(await canOpen()).toBe(true);
  });
});
