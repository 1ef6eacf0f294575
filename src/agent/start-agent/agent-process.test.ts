/*
 * Checks the last resort of `AgentProcess`, SIGKILL, with a real process.
 */
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { AgentProcess } from './agent-process.ts';

test('a program that ends neither with its input nor when asked is killed', async () => {
  // An ignored signal stays ignored across `exec`, and `sleep` reads no input, so the end comes
  // about 2 s + 5 s after `leave`.
  const args = ['-c', 'trap "" TERM; exec sleep 60'];
  const agent = new AgentProcess({ command: 'sh', args, cwd: tmpdir(), env: process.env });
  await agent.leave();
  expect(await agent.exited).toEqual({ exitCode: null, signal: 'SIGKILL' });
  expect(await agent.drain()).toMatchObject({ survivors: [] });
});
