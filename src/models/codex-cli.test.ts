/*
 * Gives `runCli` a shell script that ignores SIGTERM and loops forever. The time limit of 300 ms
 * cannot end it, so the answer depends on the SIGKILL that follows 400 ms later.
 */
import { writeFile } from 'node:fs/promises';
import { expect, onTestFinished, test } from 'vitest';
import { createAgentHome } from '#stand-ins/agent-home';
import { runCli } from './codex-cli.ts';

test('a Codex that does not want to end holds up nobody', async () => {
  const { environment, path, remove } = await createAgentHome();
  onTestFinished(remove);
  const codex = path('my-codex');
  const script = '#!/bin/sh\ntrap "" TERM; while true; do sleep 0.1; done';
  await writeFile(codex, script, { mode: 0o755 });
  const answer = await runCli({ ...environment, SYLVENT_CODEX: codex }, [], 300);
  expect(answer).toEqual({ ok: false, text: '', missing: false });
});
